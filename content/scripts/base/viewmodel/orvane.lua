-- Binds script tables to the controls of panels; see the README in this folder. `Orvane.Context` calls `new`.
local orvane = {}

local function log_problem(control, binding, why)
    Varnholt.Logger.LogError(control.object.path .. ', bound to "' .. binding .. '": ' .. why)
end

-- --- observable tables

-- observable table -> record with its fields, and for each field the functions that update the controls bound to it. When a
-- module is reloaded, its old and its new table share one record.
local records = setmetatable({}, { __mode = "k" })

local function write(record, field, value)
    if record.fields[field] == value and type(value) ~= "table" then return end
    record.fields[field] = value
    local shown = {} -- a copy, because an updated control may open or close a panel, which changes `record.shown`
    for show in pairs(record.shown[field] or {}) do shown[#shown + 1] = show end
    for _, show in ipairs(shown) do show(record.fields[field]) end -- reads the field again, because a control may have changed it
    local changed = record.fields.changed
    if type(changed) == "function" then changed(record.model, field, value) end -- `changed` may also be an ordinary field
end

local function watch(model, record)
    for field in next, model do model[field] = nil end
    records[model] = record
    return setmetatable(model, {
        __index = record.fields,
        __newindex = function(_, field, value) write(record, field, value) end,
        __pairs = function() return next, record.fields end,
        __len = function() return #record.fields end,
    })
end

local function record_of(model)
    if records[model] then return records[model] end
    local record = { fields = {}, shown = {}, model = model }
    for field, value in next, model do record.fields[field] = value end
    setmetatable(record.fields, getmetatable(model))
    watch(model, record)
    return record
end

-- --- one panel

local TRIGGERS = { "Click", "DoubleClick", "Down", "Up", "Enter", "Exit", "Drag", "BeginDrag", "EndDrag" } -- indexed by EventType

local function attach(options, view)
    local undo = {}

    -- Returns the record and the field to which a control is bound. The field may be missing until the script is corrected and
    -- reloaded.
    local function find(control, binding)
        local name, field = binding:match("^(.+)%.([^.]+)$")
        local model = options.data[name]
        if not model then
            return log_problem(control, binding, name and "there is no view-model " .. name or "it has to name a view-model and a field, such as settings.volume")
        end
        local record = record_of(model)
        if record.fields[field] == nil and not options.commands[binding] then
            local known = {}
            for key in pairs(record.fields) do known[#known + 1] = tostring(key) end
            table.sort(known)
            log_problem(control, binding, name .. " has no " .. field .. ", but " .. table.concat(known, ", "))
        end
        return record, field
    end

    local function follow(control, binding, record, field, set)
        local function show(value)
            if value == nil or type(value) == "function" or not engine.IsAlive(control) then return end
            local done, why = pcall(set, value)
            if not done then log_problem(control, binding, why) end
        end
        local shown = record.shown[field] or {}
        record.shown[field] = shown
        shown[show] = true
        undo[#undo + 1] = function() shown[show] = nil end
        show(record.fields[field])
    end

    local function listen(emitter, event, listener)
        emitter[event]:add(listener)
        undo[#undo + 1] = function()
            if engine.IsAlive(emitter) then emitter[event]:remove(listener) end
        end
    end

    -- Calls the function to which a control is bound. If it is bound to a field, the field gets the value instead.
    local function act(binding, record, field, ...)
        local command = options.commands[binding]
        if command then return command(...) end
        local own = record.fields[field]
        if type(own) == "function" then own(record.model, ...)
        elseif select("#", ...) > 0 then write(record, field, (...)) end
    end

    local is_listed = view:GetComponent("Orvane.UiAdapter.ViewBinding") ~= nil -- one list has all adapters; otherwise each control has its own
    local bound = {} -- adapter -> its control, the name to which it is bound, and the record and field
    local function each(adapters, bind)
        for _, adapter in ipairs(adapters or {}) do
            local binding = is_listed and adapter.bindTo or not is_listed and adapter.BindTo or ""
            if binding ~= "" and not bound[adapter] then
                local control = is_listed and adapter.target or adapter.Target
                bound[adapter] = { control, binding, find(control, binding) }
            end
            if bound[adapter] and bound[adapter][3] then bind(adapter, table.unpack(bound[adapter])) end
        end
    end

    local groups = Orvane.UiAdapter.Collector.Collect(view) -- adapters that show values, report input, and emit events
    each(groups[1], function(adapter, control, binding, record, field)
        if type(record.fields[field]) == "function" then log_problem(control, binding, "it can only show a field, and this is a function") end
        follow(control, binding, record, field, function(value) adapter.Value = value end)
    end)
    each(groups[2], function(adapter, _, _, record, field)
        listen(adapter, "OnValueChange", function(value) write(record, field, value) end)
    end)
    each(groups[3], function(adapter, control, binding, record, field)
        follow(control, binding, record, field, function(value) -- toggles and sliders
            if engine.ClassName(control) == "engine.Button" then error("a button needs a function, and this is a field", 0) end
            if type(value) == "boolean" then control.isOn = value else control.value = value end
        end)
        listen(adapter, "OnAction", function(...) act(binding, record, field, ...) end)
    end)

    for _, info in ipairs(Orvane.UiAdapter.Collector.CollectObjectBinding(view)) do
        local function trigger(kind)
            kind = "Orvane.EventTrigger." .. kind
            return info.obj:GetComponent(kind) or info.obj:AddComponent(kind)
        end
        if info.vibration then trigger("ButtonVibrateEvent") end
        local place = { object = info.obj }
        if info.bindTo ~= "" and not TRIGGERS[info.type] then
            log_problem(place, info.bindTo, "this type of event doesn't exist")
        elseif info.bindTo ~= "" then
            local record, field = find(place, info.bindTo)
            local pointer = trigger("Pointer" .. TRIGGERS[info.type] .. "Event")
            pointer.eventName = info.eventName
            if record then listen(pointer, "OnAction", function(data) act(info.bindTo, record, field, data) end) end
        end
    end

    return function()
        for _, step in ipairs(undo) do step() end
        undo = {}
    end
end

-- --- scripts that change while the game runs

-- Functions are replaced; fields keep their values unless `with_data` is true.
local function reload(options, name, with_data)
    local module = options.modules[name] or error('no script of the name "' .. name .. '" was given', 0)
    local former = package.loaded[module]
    package.loaded[module] = nil
    local done, fresh = pcall(require, module)
    if not done or type(fresh) ~= "table" then
        package.loaded[module] = former
        error(done and module .. " returns no table" or fresh, 0)
    end
    if records[fresh] then return end -- the module returned the same table, which is already up to date
    local record, values = record_of(options.data[name]), {}
    for field, value in next, fresh do values[field] = value end
    watch(fresh, record)
    for field, value in pairs(record.fields) do
        if type(value) == "function" then record.fields[field] = nil end
    end
    for field, value in pairs(values) do
        if type(value) == "function" then record.fields[field] = value end
    end
    for field, value in pairs(values) do
        if type(value) ~= "function" and (with_data or record.fields[field] == nil) then write(record, field, value) end
    end
end

function orvane.new(options)
    for _, part in ipairs({ "data", "commands", "exports", "modules" }) do options[part] = options[part] or {} end
    for name, module in pairs(options.modules) do
        options.data[name] = require(module)
        if type(options.data[name]) ~= "table" then error("the module " .. module .. " returns no table", 0) end
    end
    return function(view) return attach(options, view) end,
        function(name, with_data) reload(options, name, with_data) end
end

return orvane

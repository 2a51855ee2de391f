-- An event bus whose events have numbers. The game's components raise their events on the bus `app.observer`.
local events = {}
events.__index = events

function events.new()
    return setmetatable({ listeners = {}, last = 0 }, events)
end

-- Returns a handle for `remove_listener`.
function events:add_listener(id, listener)
    if type(id) ~= "number" or not listener then error("a listener needs an event's number and a function", 2) end
    self.last = self.last + 1
    local list = self.listeners[id] or {}
    list[#list + 1] = { handle = self.last, call = listener }
    self.listeners[id] = list
    return self.last
end

function events:remove_listener(handle)
    for _, list in pairs(self.listeners) do
        for i, listener in ipairs(list) do
            if listener.handle == handle then
                listener.gone = true
                table.remove(list, i)
                return
            end
        end
    end
end

-- An error in a listener is logged, so that the other listeners are still called.
function events:dispatch(id, ...)
    local list = self.listeners[id]
    if not list then return end
    for _, listener in ipairs({ table.unpack(list) }) do
        if not listener.gone then
            local done, why = xpcall(listener.call, debug.traceback, ...)
            if not done then Varnholt.Logger.LogError("event " .. id .. ": " .. tostring(why)) end
        end
    end
end

-- Called by components; `values` are the event's arguments.
function events:cs_dispatch(id, values)
    self:dispatch(id, table.unpack(values))
end

return events

-- Returns the kind of a handle: the first one that fits it.
local KINDS = {
    require "gameplay.screen.handles.dial", require "gameplay.screen.handles.zipline", require "gameplay.screen.handles.ladder",
    require "gameplay.screen.handles.lever", require "gameplay.screen.handles.wheel", require "gameplay.screen.handles.door",
    require "gameplay.screen.handles.handle",
}
return function(thing)
    for _, kind in ipairs(KINDS) do
        if kind.fits(thing) then return kind end
    end
end

-- Layers, and layer masks for the queries of `engine.Space`.
return {
    PEOPLE = 8,                     -- the patients' layer, which reflections in the room leave out
    LIMBS = 1 << 27,                -- mask: the patients' limbs
    ALL = 0xFFFFFFFF,               -- mask: all layers
    SOLID = ~(1 << 2) & 0xFFFFFFFF, -- mask: all layers except "Ignore Raycast"
}

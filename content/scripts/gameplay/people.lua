-- Who the patients are: a dozen persons that one tells apart by skin, hair and gown. They come in turn, and a player who is
-- here for the first time meets the first one, so recordings stay the same.
local people = {}

-- Tints over the model's own pictures (skin, gown), and plain colours (shorts, hair).
local PERSONS = {
    { skin = { 1, 1, 1 },          gown = { 1, 1, 1 },          shorts = { 0.08, 0.27, 0.37 }, hair = { 0.07, 0.03, 0.014 } },
    { skin = { 0.52, 0.39, 0.32 }, gown = { 1, 0.85, 0.45 },    shorts = { 0.3, 0.12, 0.05 },  hair = { 0.008, 0.006, 0.005 } },
    { skin = { 1, 0.95, 0.92 },    gown = { 0.6, 0.75, 1 },     shorts = { 0.05, 0.08, 0.25 }, hair = { 0.6, 0.38, 0.13 } },
    { skin = { 0.72, 0.58, 0.48 }, gown = { 1, 0.6, 0.6 },      shorts = { 0.3, 0.05, 0.08 },  hair = { 0.015, 0.01, 0.01 } },
    { skin = { 1, 0.9, 0.86 },     gown = { 0.6, 0.95, 0.6 },   shorts = { 0.05, 0.2, 0.08 },  hair = { 0.42, 0.1, 0.02 } },
    { skin = { 0.9, 0.8, 0.7 },    gown = { 0.85, 0.65, 1 },    shorts = { 0.15, 0.06, 0.3 },  hair = { 0.5, 0.5, 0.52 } },
    { skin = { 0.42, 0.31, 0.27 }, gown = { 0.55, 0.95, 0.95 }, shorts = { 0.04, 0.22, 0.24 }, hair = { 0.005, 0.005, 0.005 } },
    { skin = { 0.96, 0.86, 0.75 }, gown = { 1, 0.72, 0.4 },     shorts = { 0.2, 0.2, 0.22 },   hair = { 0.01, 0.01, 0.015 } },
    { skin = { 0.58, 0.43, 0.35 }, gown = { 0.95, 0.95, 0.6 },  shorts = { 0.1, 0.25, 0.1 },   hair = { 0.12, 0.05, 0.02 } },
    { skin = { 1, 0.97, 0.95 },    gown = { 1, 0.7, 0.85 },     shorts = { 0.35, 0.1, 0.2 },   hair = { 0.85, 0.8, 0.7 } },
    { skin = { 0.82, 0.68, 0.56 }, gown = { 0.5, 0.65, 0.9 },   shorts = { 0.25, 0.2, 0.12 },  hair = { 0.2, 0.09, 0.03 } },
    { skin = { 0.5, 0.37, 0.31 },  gown = { 0.9, 0.5, 0.5 },    shorts = { 0.05, 0.05, 0.06 }, hair = { 0.3, 0.3, 0.31 } },
}

-- What the model's parts are made of, slot by slot; the coarser ones for far away are whole people.
local PARTS = {
    body = { "skin", "skin", "skin" }, clothes = { "gown", "shorts" }, hair = { "hair" },
    body_LOD1 = { "skin", "gown", "shorts", "hair" }, body_LOD2 = { "skin", "gown", "shorts", "hair" },
}

-- The next person's number.
function people.next()
    local turn = engine.Settings.Get("people.turn", 0)
    engine.Settings.Set("people.turn", (turn + 1) % #PERSONS)
    return turn % #PERSONS + 1
end

-- Before anything is painted onto the figure: bruises and stickers lie over these materials.
function people.dress(figure, number)
    local person, made = PERSONS[number], {}
    for _, part in ipairs(figure:GetComponentsInChildren("engine.SkinnedMeshRenderer", true)) do
        for slot, kind in ipairs(PARTS[part.object.name] or {}) do
            if not made[kind] then
                made[kind] = part:GetSharedMaterial(slot - 1):Copy()
                made[kind].color = engine.Color(table.unpack(person[kind]))
            end
            part:SetSharedMaterial(made[kind], slot - 1)
        end
    end
end

return people

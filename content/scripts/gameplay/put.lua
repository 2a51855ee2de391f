-- Returns a function that puts an item somewhere, at rest.
return function(item, position, rotation)
    local body = item.object:GetComponent(engine.Body)
    item.object.position, item.object.rotation = position, rotation
    body:MoveTo(position) -- replaces the motion of a hand that returned from the patient since the last physics step
    body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
end

/*
 * Creates a scene object named after the service's class, moves a service's object below "Boot",
 * and logs each call of the default `Dispose`.
 */
#include "game/base/mono_singleton.h"

#include "game/base/logger.h"

using namespace engine;

namespace Varnholt::Framework {

void ServiceBase::Dispose() { Logger::Log("Disposing " + std::string(classOf(*this).shortName()) + " instance."); }

SceneObject& ServiceBase::newServiceObject(const Class& type) {
    return World::current().create(std::string(type.shortName()));
}

void ServiceBase::placeUnderBoot(SceneObject& service) {
    SceneObject* boot = service.world().find("Boot");
    // Whichever service comes first creates "Boot"; later ones find it by name.
    service.setParent(boot ? boot : &service.world().create("Boot"));
}

}

using namespace Varnholt::Framework;
DESCRIBE_ENUM(Varnholt::Framework::InitState, None, Initializing, Inited);
DESCRIBE(Varnholt::Framework::ServiceBase, Component) {
    FIELDS(initState);
    METHODS(Init, Dispose);
}

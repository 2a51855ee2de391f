#pragma once

#include "engine/ui/button.h"
#include "engine/ui/dropdown.h"
#include "engine/ui/input_field.h"
#include "engine/ui/list_view.h"
#include "engine/ui/slider.h"
#include "engine/ui/toggle.h"

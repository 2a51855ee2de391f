#pragma once

// While true, OpenGL calls don't reach the driver, so that only our own drawing code is measured.
extern bool isDriverMuted;

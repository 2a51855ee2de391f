#pragma once

// What the driver costs tells nothing about our own drawing code: while it is muted, nothing reaches it.
extern bool isDriverMuted;

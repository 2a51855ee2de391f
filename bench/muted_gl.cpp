/*
 * Puts functions with the names of OpenGL calls in front of the driver's, so that the flag can cut
 * the driver out while the program's own drawing code runs as usual. Each one looks up the real
 * function once and reads the flag on every call. Calls without a result share one macro; mapping
 * and unmapping have bodies of their own, because their callers need an answer even when muted.
 */
#include "bench/muted_gl.h"

#include <dlfcn.h>
#include <GLES3/gl32.h>

#include <vector>

// Starts as false, so that setting up reaches the driver. It must not change between mapping and
// unmapping a buffer: a real mapping would stay open, or the driver would be asked to unmap what
// it never mapped.
bool isDriverMuted = false;

// These functions replace the driver's in the whole program. Calls that happen only once, such as compiling shaders and
// creating textures, are never muted.
#define MUTED(name, parameters, arguments)                                              \
    void name parameters {                                                              \
        static auto* real = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name)); \
        if (!isDriverMuted) real arguments;                                             \
    }

extern "C" {
// RTLD_NEXT finds the next definition after this one; an ordinary lookup could return this same
// function, which would then call itself forever. The names must stay unmangled, hence `extern
// "C"`, or they would not stand in for the driver's.
MUTED(glActiveTexture, (GLenum a), (a))
MUTED(glBindBuffer, (GLenum a, GLuint b), (a, b))
MUTED(glBindBufferBase, (GLenum a, GLuint b, GLuint c), (a, b, c))
MUTED(glBindFramebuffer, (GLenum a, GLuint b), (a, b))
MUTED(glBindTexture, (GLenum a, GLuint b), (a, b))
MUTED(glBindVertexArray, (GLuint a), (a))
MUTED(glBlendEquation, (GLenum a), (a))
MUTED(glBlendFuncSeparate, (GLenum a, GLenum b, GLenum c, GLenum d), (a, b, c, d))
MUTED(glBlitFramebuffer,
      (GLint a, GLint b, GLint c, GLint d, GLint e, GLint f, GLint g, GLint h, GLbitfield i, GLenum j),
      (a, b, c, d, e, f, g, h, i, j))
MUTED(glBufferData, (GLenum a, GLsizeiptr b, const void* c, GLenum d), (a, b, c, d))
MUTED(glClear, (GLbitfield a), (a))
MUTED(glClearColor, (GLfloat a, GLfloat b, GLfloat c, GLfloat d), (a, b, c, d))
MUTED(glColorMask, (GLboolean a, GLboolean b, GLboolean c, GLboolean d), (a, b, c, d))
MUTED(glCullFace, (GLenum a), (a))
MUTED(glDepthFunc, (GLenum a), (a))
MUTED(glDepthMask, (GLboolean a), (a))
MUTED(glDisable, (GLenum a), (a))
MUTED(glDrawElementsInstanced, (GLenum a, GLsizei b, GLenum c, const void* d, GLsizei e), (a, b, c, d, e))
MUTED(glEnable, (GLenum a), (a))
MUTED(glFrontFace, (GLenum a), (a))
MUTED(glGetIntegerv, (GLenum a, GLint* b), (a, b))
MUTED(glPolygonOffset, (GLfloat a, GLfloat b), (a, b))
MUTED(glStencilFunc, (GLenum a, GLint b, GLuint c), (a, b, c))
MUTED(glStencilMask, (GLuint a), (a))
MUTED(glStencilOp, (GLenum a, GLenum b, GLenum c), (a, b, c))
MUTED(glUniform1fv, (GLint a, GLsizei b, const GLfloat* c), (a, b, c))
MUTED(glUniform1i, (GLint a, GLint b), (a, b))
MUTED(glUniform2fv, (GLint a, GLsizei b, const GLfloat* c), (a, b, c))
MUTED(glUniform3fv, (GLint a, GLsizei b, const GLfloat* c), (a, b, c))
MUTED(glUniform4fv, (GLint a, GLsizei b, const GLfloat* c), (a, b, c))
MUTED(glUniformMatrix4fv, (GLint a, GLsizei b, GLboolean c, const GLfloat* d), (a, b, c, d))
MUTED(glUseProgram, (GLuint a), (a))
MUTED(glViewport, (GLint a, GLint b, GLsizei c, GLsizei d), (a, b, c, d))

void* glMapBufferRange(GLenum kind, GLintptr from, GLsizeiptr size, GLbitfield access) {
    static auto* real = reinterpret_cast<decltype(&glMapBufferRange)>(dlsym(RTLD_NEXT, "glMapBufferRange"));
    // Ordinary memory that takes what callers write while muted; nothing reads it here.
    static std::vector<char> nowhere;
    if (!isDriverMuted) return real(kind, from, size, access);
    // Only grows, so repeated mappings soon stop allocating: after 4096 bytes, a request for 1024
    // changes nothing. All muted mappings share this memory, and growing it invalidates pointers
    // given out earlier.
    if (nowhere.size() < size_t(size)) nowhere.resize(size_t(size));
    return nowhere.data();
}
GLboolean glUnmapBuffer(GLenum kind) {
    static auto* real = reinterpret_cast<decltype(&glUnmapBuffer)>(dlsym(RTLD_NEXT, "glUnmapBuffer"));
    // True tells the caller that the buffer's contents are intact and needn't be written again.
    return isDriverMuted ? GLboolean(GL_TRUE) : real(kind);
}
}

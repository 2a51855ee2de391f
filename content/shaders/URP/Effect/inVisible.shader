// Draws nothing, and doesn't hide what is behind it.
@queue 3000
@pass Forward
@state _ColorMask 0
@state _ZWrite 0
@fragment
void main() { discard; }

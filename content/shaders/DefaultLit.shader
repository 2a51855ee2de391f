@include Lit.shader

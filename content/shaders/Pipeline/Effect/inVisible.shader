@include URP/Effect/inVisible.shader

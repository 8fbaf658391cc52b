/// <reference types="vite/client" />
/// <reference types="pinia-plugin-persistedstate" />

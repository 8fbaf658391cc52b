/**
 * All logos by key, in the sizes they are used at, on light and dark ground. For development only.
 *
 *   npx vite packages/icons/gallery         then open the address it prints
 */
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  cacheDir: fileURLToPath(new URL('../../../node_modules/.vite-logos', import.meta.url)),
  plugins: [vue()],
  server: { host: '127.0.0.1', fs: { allow: ['../../..'] } },
})

/**
 * The kit's gallery, for development only: every component family on one page.
 *
 *   npx vite packages/ui/gallery            then open the address it prints
 *   npx tsx packages/ui/gallery/shoot.ts buttons dialogs --out /tmp/shots
 *
 * A family's page is gallery/pages/FAMILY.vue; add the file and it is listed. The address takes
 * ?family=buttons&theme=dark&scheme=ocean&lang=ja.
 */
import { fileURLToPath } from 'node:url'
import tailwindcss from '@tailwindcss/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  cacheDir: fileURLToPath(new URL('../../../node_modules/.vite-gallery', import.meta.url)),
  plugins: [vue(), tailwindcss()],
  resolve: { dedupe: ['vue'] },
  // All packages are found before the first page opens: finding one later reloads it.
  optimizeDeps: { entries: ['index.html', 'pages/*.vue', '../src/**/*.{ts,vue}', '!../src/**/*.test.ts'] },
  server: { host: '127.0.0.1', fs: { allow: ['../../..'] } },
})

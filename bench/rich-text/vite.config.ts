/**
 * Rendered text to look at, for development only.
 *
 *   npx vite bench/rich-text            then open the address it prints
 *
 * The address takes ?text=reply&theme=dark&scheme=ocean&lang=ja; with &stream the text is written before your eyes,
 * with &file it stands as a file's preview.
 */
import { fileURLToPath } from 'node:url'
import tailwindcss from '@tailwindcss/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { alias } from '../../vite.config.ts'

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  cacheDir:
    process.env.VITE_CACHE ?? fileURLToPath(new URL('../../node_modules/.vite-rich-text', import.meta.url)),
  plugins: [vue(), tailwindcss()],
  resolve: { alias },
  worker: { format: 'es' },
  server: { host: '127.0.0.1', fs: { allow: ['../..'] } },
})

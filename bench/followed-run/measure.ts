/** Measures how a long reply is followed. Vite loads the page's modules, since some of them import components. */
import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { createServer } from 'vite'
import { alias } from '../../vite.config'

const server = await createServer({
  configFile: false,
  logLevel: 'warn',
  optimizeDeps: { noDiscovery: true },
  resolve: { alias },
  plugins: [vue()],
  server: { middlewareMode: true, hmr: false, watch: null },
  appType: 'custom',
})
await server.ssrLoadModule(join(import.meta.dirname, 'follow.ts'))
await server.close()

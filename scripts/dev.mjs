/** Serves the page from its sources, with hot reload, on a stand-in server. */
import { join } from 'node:path'
import { installPackages, root, run } from './prepare.mjs'
import { requireFreePort, startStandIn } from './processes.mjs'

await installPackages()
// Vite is installed only now, so it can't be imported above.
const { createServer } = await import('vite')

const port = process.env.TAVRO_DEV_PORT ?? '4780'
await requireFreePort(port)
await startStandIn(port)

const page = await createServer({
  configFile: join(root, 'vite.config.ts'),
  clearScreen: false,
  server: {
    // The Host header stays the page's, so that the stand-in can still compare it with Origin.
    proxy: { '/api/': { target: `http://127.0.0.1:${port}`, ws: true, changeOrigin: false } },
    cors: false,
  },
})

const documents = join(root, 'packages/sdk/openapi')
let generating = Promise.resolve()
page.watcher.add(documents).on('change', (file) => {
  if (!file.startsWith(documents)) return
  generating = generating.then(() => run('tsx', ['packages/sdk/scripts/generate.ts']))
})

await page.listen()
console.log(`\nThe page with hot reload: ${page.resolvedUrls.local[0]} (Ctrl+C stops it)`)

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, preview } from 'vite'

const configFile = fileURLToPath(new URL('./vite.config.ts', import.meta.url))

/**
 * Builds the gallery into a folder of its own and serves it on a free port. Unlike the development server it hands
 * out a page in a few files, so that many can open side by side.
 */
export async function serveGallery() {
  // Vue's warnings are wanted here, and a production build has none.
  if (process.env.NODE_ENV !== 'test') process.env.NODE_ENV = 'development'
  const outDir = await mkdtemp(join(tmpdir(), 'ui-gallery-'))
  const folder = { outDir, emptyOutDir: true, minify: false, chunkSizeWarningLimit: Infinity }
  await build({ configFile, logLevel: 'error', build: folder })
  const server = await preview({ configFile, logLevel: 'error', build: folder, preview: { port: 0 } })

  return {
    address: (query: Record<string, string>) =>
      `${server.resolvedUrls!.local[0]}?${new URLSearchParams(query)}`,
    async close() {
      await server.close()
      await rm(outDir, { recursive: true, force: true })
    },
  }
}

import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import tailwindcss from '@tailwindcss/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { firstLoadOutput, includePopoverInsides, preloadWorkspace } from './scripts/first-load.ts'

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

/**
 * Whether the page gets the stand-in payment kit. A package, or a build for a named server, has only the providers'
 * own.
 */
const isForStandIn = !process.env.TAVRO_PACKAGE_STAGE && !process.env.TAVRO_DESKTOP_BASE_URL

/** Shared by the page's build and the unit tests. */
export const alias = {
  ...(isForStandIn && { '@/components/payment/provider-kits': at('dev/payment-kit/index.ts') }),
  '@': at('web/src'),
  '@dev': at('dev'),
  '@shared': at('src/shared'),
}

/**
 * reka-ui asks a global reactive set, inside a `computed`, whether it has a layer's element. Vue then remembers that
 * element for good, so every dialog and menu once opened would keep its whole page in memory. Going through the set
 * gives the same answer and remembers nothing. The set isn't exported, hence the change at build time.
 */
const releaseClosedLayers: Plugin = {
  name: 'release-closed-layers',
  apply: 'build',
  transform: {
    filter: { id: /reka-ui\/dist\/DismissableLayer\/DismissableLayer\.js$/ },
    handler(code) {
      const layers = 'context.layersWithOutsidePointerEventsDisabled'
      const mended = code.replace(`${layers}.has(`, `[...${layers}].includes(`)
      if (mended === code) this.error('reka-ui has changed: see whether it still needs this plugin')
      return mended
    },
  },
}

/** Builds the page. The same build serves the desktop window and an ordinary browser. */
export default defineConfig({
  root: at('src/renderer'),
  publicDir: at('web/public'),
  plugins: [
    vue({ features: { optionsAPI: false } }),
    tailwindcss(),
    releaseClosedLayers,
    includePopoverInsides,
    preloadWorkspace(),
  ],
  // Only the composition APIs of Vue and vue-i18n are used: the older ones stay out of the first load.
  define: { __VUE_I18N_LEGACY_API__: false },
  resolve: { alias },
  // The catalogs are read faster as JSON than as script.
  json: { stringify: true, namedExports: false },
  // Workers load what they need in pieces, too.
  worker: { format: 'es' },
  build: {
    // Packaging builds apart from the files of a running window.
    outDir: join(process.env.TAVRO_PACKAGE_STAGE || at('dist'), 'page'),
    emptyOutDir: true,
    // The code editor, which loads when a file is first opened, is that large.
    chunkSizeWarningLimit: 4500,
    rolldownOptions: { output: firstLoadOutput },
  },
})

/** How the build cuts and announces what a start needs. `tests/first-load.test.ts` counts the result. */
import type { Plugin, Rolldown } from 'vite'

/**
 * By itself, the bundler makes a file for each set of screens that share a module: some 250 for the chat, whose
 * requests take longer than their code. Each group takes its modules with all that they import, unless an earlier group
 * has it.
 */
export const firstLoadOutput: Rolldown.OutputOptions = {
  codeSplitting: {
    groups: [
      // Two files, since the browser reads them side by side.
      { name: 'framework', tags: ['$initial'], test: /node_modules/ },
      { name: 'start', tags: ['$initial'] },
      { name: 'workspace', test: /pages[\\/]main-section[\\/]index\.vue$/ },
      { name: 'sign-in', test: /pages[\\/]saas[\\/]login\.vue$/ },
    ],
  },
}

const workspaceChunks = (bundle: Rolldown.OutputBundle = {}) =>
  Object.values(bundle).filter(
    (file): file is Rolldown.OutputChunk => file.type === 'chunk' && file.name === 'workspace',
  )

/** Preloads the workspace's code while the entry runs, since nearly every start leads there. */
export function preloadWorkspace(): Plugin {
  return {
    name: 'preload-workspace',
    apply: 'build',
    transformIndexHtml: (_html, { bundle }) =>
      workspaceChunks(bundle).map(({ fileName }) => ({
        tag: 'link',
        attrs: { rel: 'modulepreload', crossorigin: true, href: `/${fileName}` },
        injectTo: 'head',
      })),
  }
}

/**
 * reka-ui loads the content of its popovers when the first one opens, and what the user types into a picker's search
 * meanwhile is lost. It is a few kilobytes, so it is imported like the rest.
 */
export const includePopoverInsides: Plugin = {
  name: 'include-popover-insides',
  apply: 'build',
  transform: {
    filter: { id: /reka-ui\/dist\/Popover\/PopoverContent\.js$/ },
    handler(code) {
      const lazyPart =
        /const (\w+) = defineAsyncComponent\(\{\s*loader: \(\) => import\(("[^"]+")\)[^}]*\}\);/g
      const mended = code.replace(lazyPart, 'import $1 from $2;')
      if (mended === code) this.error('reka-ui has changed: see whether it still needs this plugin')
      return mended
    },
  },
}

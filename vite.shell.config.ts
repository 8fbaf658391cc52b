import { builtinModules } from 'node:module'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { defineConfig, type EnvironmentOptions } from 'vite'
import project from './package.json' with { type: 'json' }

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

/** The folder for a package. Packaging builds for Electron alone, and apart from the files of a running window. */
const stage = process.env.TAVRO_PACKAGE_STAGE

const packages = [...Object.keys(project.dependencies), ...Object.keys(project.devDependencies)]
/** Modules that aren't bundled: Node's own, and the packages that the shell takes as they are. */
const external = [/^node:/, ...builtinModules, ...packages.map((name) => new RegExp(`^${name}(?:/|$)`))]

function bundle(entry: string, file: string, format: 'es' | 'cjs' | 'iife'): EnvironmentOptions {
  return {
    consumer: format === 'iife' ? 'client' : 'server',
    build: {
      outDir: join(stage || at('dist'), 'shell'),
      emptyOutDir: false,
      copyPublicDir: false,
      minify: false,
      target: format === 'iife' ? 'chrome120' : 'node20',
      rolldownOptions: {
        input: at(entry),
        external: format === 'iife' ? [] : external,
        output: { format, entryFileNames: file, chunkFileNames: '[name].js' },
      },
    },
  }
}

/**
 * Builds the shell for Node, and its two bridges into the page: one for Electron, one for the computer's own browser.
 */
export default defineConfig({
  builder: {
    async buildApp(builder) {
      const names = stage ? ['shell', 'preload'] : ['shell', 'preload', 'bridge']
      await Promise.all(names.map((name) => builder.build(builder.environments[name]!)))
    },
  },
  define: {
    'import.meta.env.TAVRO_VERSION': JSON.stringify(project.version),
    'import.meta.env.TAVRO_ELECTRON_ONLY': JSON.stringify(Boolean(stage)),
    // Fixes the server for everyone who gets this build; empty leaves the choice to them.
    'import.meta.env.TAVRO_BUILD_BASE_URL': JSON.stringify(process.env.TAVRO_BUILD_BASE_URL ?? ''),
    // The download site with the builds and the update feed; without it the application doesn't update itself.
    'import.meta.env.TAVRO_UPDATE_FEED_URL': JSON.stringify(process.env.TAVRO_UPDATE_FEED_URL ?? ''),
  },
  environments: {
    shell: bundle('src/main/main.ts', 'main.js', 'es'),
    preload: bundle('src/preload/electron.ts', 'preload.cjs', 'cjs'),
    bridge: bundle('src/preload/chromium.ts', 'bridge.js', 'iife'),
  },
})

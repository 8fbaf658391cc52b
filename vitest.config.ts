import { availableParallelism } from 'node:os'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { alias } from './vite.config.ts'

/** Newer versions of Node have a `localStorage` of their own, which would hide the test page's. */
const withoutNodeStorage = '--no-experimental-webstorage'

const programTests = ['src/main/**/*.test.ts', 'dev/server/**/*.test.ts']

export default defineConfig({
  // Files of the public folder, such as the logo, are addresses, not modules.
  plugins: [vue({ template: { transformAssetUrls: { includeAbsolute: false } } })],
  resolve: { alias },
  test: {
    setupFiles: ['dev/unit-test-setup.ts'],
    execArgv: process.allowedNodeEnvironmentFlags.has(withoutNodeStorage) ? [withoutNodeStorage] : [],
    restoreMocks: true,
    // A single worker would give all files of the page the same globals and modules, so there are at least two. The
    // projects keep to this number whatever `--maxWorkers` says.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    // The limits are generous, since nothing is measured here and a busy computer must not fail a test.
    testTimeout: 30_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 15_000 } },
    projects: [
      { extends: true, test: { name: 'programs', environment: 'node', include: programTests } },
      {
        extends: true,
        test: {
          name: 'page',
          environment: 'happy-dom',
          include: ['{src,web,packages,dev}/**/*.test.ts'],
          exclude: ['**/node_modules/**', ...programTests],
          // Each file gets globals and modules of its own, but its process has read the packages already.
          pool: 'vmForks',
        },
      },
    ],
  },
})

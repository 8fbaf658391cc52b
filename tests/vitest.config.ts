import { defineConfig } from 'vitest/config'
import { alias } from '../vite.config.ts'
import { secondTries } from './support/second-tries.ts'

/**
 * The end-to-end tests: the built page and shell in a real browser. Each file starts what it needs on ports of its own.
 */
export default defineConfig({
  resolve: { alias },
  test: {
    environment: 'node',
    include: ['tests/**/*.test.ts'],
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
    // Each has a browser and a server besides, which keep a second core busy.
    maxWorkers: '50%',
    // On a busy computer a test can fail by its timing alone. The report names every test that needed a second try:
    // look into it.
    retry: 1,
    reporters: ['default', secondTries],
  },
})

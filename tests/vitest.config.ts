import { defineConfig } from 'vitest/config'
import { alias } from '../vite.config.ts'
import { secondTries } from './support/second-tries.ts'

/** Against the built page and shell, in a real browser. Each file starts what it needs on ports of its own. */
export default defineConfig({
  resolve: { alias },
  test: {
    environment: 'node',
    include: ['tests/**/*.test.ts'],
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
    maxWorkers: 4,
    // A busy computer can make a window miss its moment. The report names every test that needed this: look into it.
    retry: 1,
    reporters: ['default', secondTries],
  },
})

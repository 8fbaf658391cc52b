import { defineConfig } from 'vitest/config'
import { alias } from '../vite.config.ts'

/** Against the built page and shell, in a real browser. Each file starts what it needs on ports of its own. */
export default defineConfig({
  resolve: { alias },
  test: {
    environment: 'node',
    include: ['tests/**/*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
    maxWorkers: 4,
    // On a busy computer a window can miss its moment once. What is broken fails twice.
    retry: 1,
  },
})

import { afterAll, vi } from 'vitest'

// A component that loads on demand may still be on its way, which fails the run once the environment is gone.
afterAll(() => vi.dynamicImportSettled())

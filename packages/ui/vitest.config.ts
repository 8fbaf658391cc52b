import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

/** The kit's tests alone: npx vitest run --config packages/ui/vitest.config.ts [FILTER] */
export default defineConfig({
  root: import.meta.dirname,
  plugins: [vue()],
  test: { environment: 'happy-dom', include: ['src/**/*.test.ts'] },
})

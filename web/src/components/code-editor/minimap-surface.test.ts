import { expect, it, vi } from 'vitest'
import { installMinimapSurface, syncMinimapSurface } from './minimap-surface'

let ground = '#ffffff'
vi.mock('@/utils/theme-color', () => ({
  computedTokenColor: () => ground,
  toHexColor: (color: string) => color,
}))

it('writes the ground into every theme, and remembers only what it measured on the right page', () => {
  const defined: string[] = []
  const api: Parameters<typeof installMinimapSurface>[0] = {
    editor: { defineTheme: (name, { colors }) => defined.push(`${name} ${colors['minimap.background']}`) },
  }
  installMinimapSurface(api, 'light', 'tavro')
  installMinimapSurface(api, 'light', 'tavro')
  api.editor.defineTheme('day', { base: 'vs', inherit: false, rules: [], colors: {} })

  syncMinimapSurface('dark', 'tavro')
  document.documentElement.classList.add('dark')
  ground = '#111111'
  syncMinimapSurface('dark', 'tavro')
  expect(defined).toEqual(['day #ffffff', 'day #111111'])
})

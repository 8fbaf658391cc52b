/*
 * Checks which code and which dark flag reach the diagram. Mounting is shallow, so the diagram is
 * a stub whose props can be read without drawing.
 */
import { shallowMount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import MermaidDiagram from '@/components/markdown/renderer/mermaid-diagram.vue'
import { type MermaidTheme, useSettingsStore } from '@/store/settings'
import ThemedMermaidBlock from './index.vue'

const FOREST = '%%{init: {"theme":"forest"}}%%\n'

// "auto" passes both through. A named theme is put in front as a directive, even for empty code,
// and "forest" turns the dark flag off. Code with its own init directive stays as written.
it.each<[MermaidTheme, boolean, string, string, boolean]>([
  ['auto', true, 'pie', 'pie', true],
  ['forest', true, 'pie', `${FOREST}pie`, false],
  ['forest', false, '', FOREST, false],
  ['dark', false, '\n %%{init: {}}%%\npie', '\n %%{init: {}}%%\npie', true],
])('theme %s, on dark: %s, draws %j as %j', (theme, isDark, code, drawn, drawnDark) => {
  setActivePinia(createPinia())
  useSettingsStore().setMermaidTheme(theme)
  const node = { type: 'mermaid' as const, language: 'mermaid', code, loading: false }
  const diagram = shallowMount(ThemedMermaidBlock, { props: { node, isDark } }).getComponent(MermaidDiagram)
  expect(diagram.props()).toMatchObject({ node: { code: drawn }, isDark: drawnDark })
})

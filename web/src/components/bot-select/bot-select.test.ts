/*
 * Mounts the select with a single known bot and checks its button: a listed id shows the bot's
 * name, the special value its own label, and an unknown id the placeholder.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { i18n } from '@/i18n'
import BotSelect from './index.vue'

vi.mock('@/composables/api/useBots', () => ({
  useBotsQuery: () => ({
    bots: { value: [{ id: 'r', display_name: 'release_bot-alpha' }] },
    error: { value: null },
  }),
}))

it.each([
  ['r', /^release_bot-alpha$/],
  ['__none__', /^No bot$/],
  ['deleted', /^Choose$/],
])('shows the value %s', (modelValue, text) => {
  const props = { modelValue, placeholder: 'Choose', allOption: 'No bot', allValue: '__none__' }
  expect(
    mount(BotSelect, { props, global: { plugins: [i18n] } })
      .get('button')
      .text(),
  ).toMatch(text)
})

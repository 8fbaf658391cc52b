import type { Model } from '@tavro/sdk'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import ModelSelect from './index.vue'
import ModelOptions from './model-options.vue'
import { buildModelRows } from './model-rows'

const reasoning = { supported: true, can_disable: true, efforts: ['low', 'medium'], default_effort: 'medium' }
const models: Model[] = [
  { id: 'a', model_id: 'alpha-1', name: 'Alpha', provider_id: 'p', type: 'chat', reasoning },
  { id: 'b', model_id: 'beta', provider_id: 'q', type: 'chat', config: { description: 'Reads plans' } },
  { id: 'c', model_id: 'gamma', provider_id: 'q', type: 'chat' },
  { id: 'd', model_id: 'delta', type: 'chat' },
]
const providers = [{ id: 'p', name: 'Pier' }]
const global = { plugins: [i18n] }

enableAutoUnmount(afterEach)
beforeAll(() => i18nReady)
beforeEach(() => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(300)
})

it.each([
  [{}, ['# Pier', 'Alpha', '# q', 'beta', 'gamma', 'delta']],
  [{ pinned: 'c' }, ['# q', 'gamma', 'beta', '# Pier', 'Alpha', 'delta']],
  [{ search: ' PLANS ' }, ['# q', 'beta']],
  [{ search: 'pier', noneLabel: 'None' }, ['None']],
  [{ models: models.slice(1, 3) }, ['beta', 'gamma']],
])('orders the rows, case %#', (given, shown) => {
  const rows = buildModelRows({ models, providers, search: '', pinned: '', ...given })
  expect(rows.map((row) => (row.type === 'header' ? `# ${row.group}` : row.option.label))).toEqual(shown)
})

it.each([
  [{ modelValue: 'a', reasoningEffort: 'high' }, 'Alpha · Medium'],
  [{ modelValue: 'a', reasoningEffort: 'none' }, 'Alpha'],
  [
    { modelValue: 'b', reasoningEffort: 'x', reasoningOptions: [{ value: 'x', label: 'Most' }] },
    'beta · Most',
  ],
  [{ modelValue: 'gone', reasoningEffort: 'low' }, 'Unavailable'],
  [{ modelValue: 'soon', models: [] }, 'soon'],
  [{ placeholder: 'Choose' }, 'Choose'],
])('words the choice %j', (given, text) => {
  const props = { models, providers, modelType: 'chat', showReasoning: true, ...given }
  const select = mount(ModelSelect, { props, global })
  expect(select.get('button').text()).toBe(text)
  expect(select.emitted('update:reasoningEffort')).toBeUndefined()
})

it('is searched from twenty models on, and forgets the search below that', async () => {
  const many = Array.from({ length: 20 }, (_, index) => ({ model_id: `m${index}`, type: 'chat' }))
  const list = mount(ModelOptions, {
    props: { models: many, providers, modelType: 'chat', open: true },
    global,
  })
  await list.get('input').setValue('m17')
  await list.get('input').trigger('keydown', { key: 'ArrowDown' })
  await list.get('input').trigger('keydown', { key: 'Enter', isComposing: true })
  expect(list.emitted('select')).toBeUndefined()
  await list.get('input').trigger('keydown', { key: 'Enter' })
  expect(list.emitted('select')).toEqual([['m17']])

  await list.setProps({ models: many.slice(1) })
  await flushPromises()
  expect(list.find('input').exists()).toBe(false)
  expect(list.get('[role=option]').attributes('aria-setsize')).toBe('19')
})

it('lets the keyboard choose an effort', async () => {
  const props = { models, providers, modelType: 'chat', modelValue: 'a', showReasoning: true, open: true }
  const list = mount(ModelOptions, { props, global, attachTo: document.body })
  for (const key of ['ArrowRight', 'ArrowDown', 'ArrowDown', 'Enter']) {
    await list.get('[aria-label=Reasoning]').trigger('keydown', { key })
  }
  expect(list.emitted('update:reasoningEffort')).toEqual([['low']])
})

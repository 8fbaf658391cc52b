import { expect, it } from 'vitest'
import { composeActionPrompt } from './action-prompt'
import { safeFormatDirective } from './format-directive'
import { createSafeStateStore } from './safe-state-store'

it.each(['/', '', '/a/__proto__/b', 'constructor', '/list/4000000000', '/list/4000000000x', '/list/length'])(
  'refuses a write to "%s"',
  (pointer) => {
    const store = createSafeStateStore({ list: [1] })
    store.set(pointer, 5)
    expect(store.getSnapshot()).toEqual({ list: [1] })
    expect(store.dirtyPaths.size).toBe(0)
  },
)

it('stops a value that doubles with every write', () => {
  const store = createSafeStateStore({ a: 'x' })
  for (let round = 0; round < 60; round++) store.set('/a', [store.get('/a'), store.get('/a')])
  expect(JSON.stringify(store.getSnapshot()).length).toBeLessThan(1_000_000)
})

const NOW = Date.UTC(2026, 0, 2, 12)
it.each<[object, string]>([
  [{ $format: 'currency', value: 5, currency: 'rmb' }, 'CN¥5.00'],
  [{ $format: 'currency', value: '5', currency: { $state: '/money' } }, '€5.00'],
  [{ $format: 'currency', value: 5 }, '$5.00'],
  [{ $format: 'currency', value: -1234.5, currency: 'Rs' }, '-Rs1,234.5'],
  [
    { $format: 'number', value: 1.5, options: { minimumFractionDigits: 2, maximumFractionDigits: 0 } },
    '1.50',
  ],
  [{ $format: 'number', value: 1234.5, locale: 'de_DE', options: { maximumFractionDigits: 50 } }, '1.234,5'],
  [{ $format: 'number', value: 1234.5, notation: 'nonsense' }, '1234.5'],
  [{ $format: 'number', value: 'many' }, 'many'],
  [{ $format: 'percent', value: 0.25, locale: 'not a locale' }, '25%'],
  [{ $format: 'percent' }, '0%'],
  [{ $format: 'date', value: 'soon' }, 'soon'],
  [{ $format: 'date', value: NOW, options: { timeZone: 'UTC' } }, '1/2/2026'],
  [{ $format: 'date', value: NOW, options: { timeZone: 'Nowhere' } }, '2026-01-02T12:00:00.000Z'],
  [{ $format: 'date', value: NOW - 90_000, style: 'relative', now: NOW }, '1m ago'],
])('formats %j', (expression, text) => {
  const context = { stateModel: { money: 'eur' } }
  expect(safeFormatDirective.resolve({ locale: 'en-US', ...expression } as never, context)).toBe(text)
})

const state = {
  a: 'x',
  typed: '${a}',
  plan: { tier: 'pro', deep: { er: { still: 1 } } },
  p: {},
  q: '',
  r: false,
}
it.each<[object, string]>([
  [{ prompt: ' {{a}} and ${ plan.tier }{{constructor}}{{ /missing }} ' }, 'x and pro'],
  [{ prompt: 'Say {{typed}}' }, 'Say ${a}'],
  [{ prompt: 'Under ${{a}}, or $${a}' }, 'Under $x, or $x'],
  [{ prompt: '{{a}}', statePaths: ['/a', 'a', 'missing', 3, 'r'], includeState: true }, 'x\n- r: false'],
  [
    { prompt: '', includeState: true },
    '- a: x\n- typed: ${a}\n- plan.tier: pro\n- plan.deep.er: {"still":1}\n- r: false',
  ],
  [{ includeState: true }, ''],
  [{ prompt: '{{plan}}'.repeat(50_000) }, ''],
])('composes a message (%#)', (params, message) => {
  expect(composeActionPrompt(params, state)).toBe(message)
})

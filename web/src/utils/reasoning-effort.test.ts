/*
 * Runs stored efforts through models with different options, comparing what is kept with what the
 * menu shows.
 */
import { expect, it } from 'vitest'
import { displayedEffort, effortOptionsOf, reconcileStoredEffort } from './reasoning-effort'

const tiers = { supported: true, efforts: ['low', 'high'], default_effort: 'high' }
const switchable = { ...tiers, can_disable: true }
const fixed = { supported: true }

// The last two columns are the kept and the displayed effort. They differ for `fixed`, which
// offers no efforts: the stored one is kept, but there is nothing to show.
it.each([
  ['high', { ...tiers, supported: false }, '', ''],
  ['none', fixed, 'disable', ''],
  ['high', fixed, 'high', ''],
  ['none', switchable, 'disable', 'disable'],
  ['disable', tiers, 'high', 'high'],
  ['disable', { supported: true, efforts: ['low'] }, '', ''],
  ['low', tiers, 'low', 'low'],
  ['max', switchable, 'high', 'high'],
  ['', { ...switchable, default_off: true }, 'disable', 'disable'],
  ['', { ...tiers, default_off: true }, 'high', 'high'],
])('maps "%s" onto %j', (stored, options, kept, shown) => {
  expect([reconcileStoredEffort(stored, options), displayedEffort(stored, options)]).toEqual([kept, shown])
})

it('never calls an unknown effort "Off"', () => {
  // `constructor` is inherited by plain objects, so a label lookup that didn't check for own keys
  // would find a function there.
  const options = { ...switchable, efforts: ['ultra', 'constructor'] }
  expect(effortOptionsOf(undefined, options, (key) => key).map(({ label }) => label)).toEqual([
    'chat.reasoningOff',
    'ultra',
    'constructor',
  ])
})

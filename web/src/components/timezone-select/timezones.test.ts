import { expect, it } from 'vitest'
import { buildSelectRows } from '@/components/searchable-select-popover/select-rows'
import { timezoneOptions } from './timezones'

it.each([
  ['new york', /New_York/],
  ['kolkata', /Calcutta|Kolkata/],
  ['Kyiv', /Kiev|Kyiv/],
])('finds %s', (typed, zone) => {
  expect(JSON.stringify(buildSelectRows(timezoneOptions(''), typed, false))).toMatch(zone)
})

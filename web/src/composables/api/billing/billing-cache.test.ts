import { beforeEach, expect, it } from 'vitest'
import { currentTeamId } from '@/lib/api-client'
import { createTeamPlaceholder } from './billing-cache'

beforeEach(() => {
  currentTeamId.value = 'anna'
})

it("keeps what was shown, whoever fetched it, but never another team's", () => {
  const { placeholderData } = createTeamPlaceholder<string>()
  const pageOf = (team: string) => ({ key: ['billing', team, 'invoices', 1] })
  expect(placeholderData()).toBeUndefined()
  expect(placeholderData('page 1', pageOf('anna'))).toBe('page 1')
  // The next page failed, so nothing was shown since.
  expect(placeholderData(undefined, pageOf('anna'))).toBe('page 1')
  currentTeamId.value = 'ben'
  expect(placeholderData('page 1', pageOf('anna'))).toBeUndefined()
})

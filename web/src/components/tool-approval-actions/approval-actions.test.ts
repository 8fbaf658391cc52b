/*
 * Checks which buttons an approval gets for the options that an agent offers.
 */
import { expect, it } from 'vitest'
import { approvalActions } from './approval-actions'

/**
 * The cast lets kinds through that the type does not know.
 */
const offered = (...kinds: string[]) =>
  approvalActions(kinds.map((kind) => ({ id: kind, kind: kind as never, name: '' })))

// The built-in rejection joins only when every offered option approves; without options both
// built-in buttons appear.
it.each([
  [[], ['reject', 'approve']],
  [
    ['allow_once', 'allow_always'],
    ['allow_once', 'allow_always', 'reject'],
  ],
  [
    ['allow_once', 'reject_always'],
    ['allow_once', 'reject_always'],
  ],
  [['ask_my_manager'], ['ask_my_manager']],
])('offers for %j the actions %j', (kinds, keys) => {
  expect(offered(...kinds).map(({ key }) => key.replace('option:', ''))).toEqual(keys)
})

it('rejects with an option that it does not know, and names it as the agent does', () => {
  expect(approvalActions([{ id: 'x', name: ' Later ' }])).toEqual([
    { key: 'option:x', labelKey: 'chat.tools.reject', approves: false, optionId: 'x', agentName: 'Later' },
  ])
  // An option with a blank id is dropped, which leaves the two built-in buttons.
  expect(approvalActions([{ id: ' ', kind: 'allow_once', name: 'Nameless' }])).toHaveLength(2)
})

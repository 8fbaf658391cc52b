/*
 * Mounts the list of computers and the connect dialog against a table of canned answers, keyed by
 * method and path, in which a number is a failing status. The tests check which requests go out as
 * well as what the user sees. Some change the table after mounting, to decide what the next read
 * gets.
 */
import { useQueryCache } from '@pinia/colada'
import { Dialog, toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import ComputerAccessList from './computer-access-list.vue'
import ConnectComputerDialog from './connect-computer-dialog.vue'
import { ACCOUNT_RUNTIMES_KEY } from './use-computer-access'

const COMPUTERS = 'GET /users/me/runtimes'
const GRANTS = 'GET /users/me/computer-access'
const bot = { id: 'b' }

afterEach(() => vi.restoreAllMocks())

it('sends one request for a switch, and turns it back when that fails', async () => {
  const told = vi.spyOn(toast, 'error')
  // The second grant has no target id, so it is dropped as incomplete and r2 shows as off. The
  // computer without an id gets no switch either.
  const grants = [
    { target_id: 't', bot_id: 'b', runtime_id: 'r1' },
    { target_id: '', bot_id: 'b', runtime_id: 'r2' },
  ]
  const { wrapper, calls } = await mountWithAnswers(
    ComputerAccessList,
    { bot },
    {
      [COMPUTERS]: [{ id: 'r1', name: '', hostname: 'studio' }, { id: 'r2' }, { name: 'no id' }],
      [GRANTS]: { grants },
      'DELETE /bots/b/workspace-targets/t': 500,
    },
  )
  const switches = () =>
    wrapper
      .findAll('[role=switch]')
      .map((each) => `${each.attributes('aria-label')} ${each.attributes('aria-checked')}`)
  await expect.poll(switches).toEqual(['Cloud Computer true', 'studio true', 'r2 false'])

  await wrapper.get('[aria-label=studio]').trigger('click')
  expect(switches()).toContain('studio false')
  // This click falls while the first request is still open and must not send one of its own. The
  // switch ends at true because the DELETE fails with 500.
  await wrapper.get('[aria-label=studio]').trigger('click')
  await expect.poll(switches).toContain('studio true')
  await expect.poll(() => told.mock.calls.length).toBe(1)
  // Checked again once the error is shown, since the second click alone could have turned the
  // switch back for a moment.
  expect(switches()).toContain('studio true')
  expect(calls.filter((call) => !call.startsWith('GET'))).toEqual(['DELETE /bots/b/workspace-targets/t'])
})

it('takes back an unused key while the page behind reads its list of computers', async () => {
  let answer = (_computers: object[]) => {}
  const answers: Answers = {
    [COMPUTERS]: [{ id: 'r' }],
    'DELETE /users/me/runtimes/r': {},
  }
  const props = { open: true, credential: { id: 'r', key: 'k' } }
  const { wrapper, calls } = await mountWithAnswers(ConnectComputerDialog, props, answers)
  // Replaced after mounting, so the dialog already has its first list and the reads from here on
  // wait for `answer`.
  answers[COMPUTERS] = new Promise<object[]>((resolve) => (answer = resolve))
  wrapper.getComponent(Dialog).vm.$emit('update:open', false)
  const cache = useQueryCache(wrapper.vm.$pinia)
  // Another reader fetches the same entry while the dialog is closing; the unused key has to be
  // revoked all the same.
  for (const entry of cache.getEntries({ key: ACCOUNT_RUNTIMES_KEY })) void cache.fetch(entry)
  answer([{ id: 'r' }])
  await expect.poll(() => calls).toContain('DELETE /users/me/runtimes/r')
})

it('does not show unread grants as "no access"', async () => {
  const answers: Answers = { [COMPUTERS]: [{ id: 'r1' }], [GRANTS]: 503 }
  const { wrapper } = await mountWithAnswers(ComputerAccessList, { bot }, answers)
  await expect.poll(() => wrapper.text()).toContain('Failed to load')
  answers[GRANTS] = { grants: [] }
  await wrapper.get('button').trigger('click')
  await expect.poll(() => wrapper.findAll('[role=switch]')).toHaveLength(2)
})

// The columns after the name are: known before, the answer to the list at cancelling, and whether
// the key is revoked. Just the new computer that is listed and not online loses its key. A 503
// leaves its state unknown, so the key stays.
it.each([
  ['is still offline', false, [{ id: 'r' }], true],
  ['has just come online', false, [{ id: 'r', online: true }], false],
  ['cannot be asked about', false, 503, false],
  ['was known before', true, [{ id: 'r' }], false],
])('cancelling while the computer %s', async (_name, existing, atCancel, revokes) => {
  const answers: Answers = { [COMPUTERS]: [{ id: 'r' }], 'DELETE /users/me/runtimes/r': {} }
  const props = { open: true, existing, credential: { id: 'r', key: 'k' } }
  const { wrapper, calls } = await mountWithAnswers(ConnectComputerDialog, props, answers)
  answers[COMPUTERS] = atCancel
  const before = calls.length
  const cancel = [...document.querySelectorAll('button')].find(
    ({ textContent }) => textContent.trim() === 'Cancel',
  )
  cancel?.click()
  await flushPromises()
  expect(wrapper.emitted('update:open')).toEqual([[false]])
  // The list is read before the revoke, and once more at the end.
  if (!existing)
    await expect
      .poll(() => calls.slice(before).filter((call) => call === COMPUTERS).length)
      .toBeGreaterThan(1)
  expect(calls.includes('DELETE /users/me/runtimes/r')).toBe(revokes)
})

it('closes by itself when a known computer is back, and changes no access', async () => {
  const props = { open: true, existing: true, credential: { id: 'r', key: 'k' } }
  const { wrapper, calls } = await mountWithAnswers(ConnectComputerDialog, props, {
    [COMPUTERS]: [{ id: 'r', online: true }],
  })
  await expect.poll(() => wrapper.emitted('update:open')).toEqual([[false]])
  // A set, since the list may be read more than once; a DELETE or a read of the grants would add a
  // second member.
  expect(new Set(calls)).toEqual(new Set([COMPUTERS]))
})

/*
 * Tests the overage policy form against an in-memory server that keeps one policy per team and
 * refuses a save whose expected revision is not the stored one. openPolicy mounts the composable
 * and waits until it can be edited. The tests then type, switch or change the stored policy, and
 * check both the form and what the server holds. A promise put into beforeRead or beforeSave holds
 * requests back, so a test can act while they are under way.
 */
import { toast } from '@tavro/ui'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick, reactive, ref } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { runOnPage } from '../../billing-page.fixtures'
import { useBillingRefresh } from '../../billing-reads'
import { useOveragePolicy } from './useOveragePolicy'

afterEach(() => vi.restoreAllMocks())

async function openPolicy() {
  const stored = {
    anna: { revision: '1', overage_enabled: true, overage_cap_credit_micros: '5000000' },
    ben: { revision: '7', overage_enabled: true, overage_cap_credit_micros: '9000000' },
  }
  const server = { stored, isDown: false, beforeRead: Promise.resolve(), beforeSave: Promise.resolve() }
  // reactive() unwraps the refs, so the tests read and assign policy.limit without .value.
  const usePage = () => ({ policy: reactive(useOveragePolicy(ref(true))), refresh: useBillingRefresh() })
  const { result } = await runOnPage(usePage, {
    async answer({ method, team, body: { expected_revision, ...wish } }) {
      const own = stored[team as keyof typeof stored]
      if (method === 'GET') return server.beforeRead.then(() => (server.isDown ? 500 : own))
      await server.beforeSave
      if (expected_revision !== own.revision) return 409
      // Changes the stored object in place, so a test sees the save through server.stored.
      // Revision '1' becomes '2', and a further save that still expects '1' gets 409.
      return Object.assign(own, wish, { revision: String(Number(own.revision) + 1) })
    },
  })
  await expect.poll(() => result.policy.isEditable).toBe(true)
  // Raises the revision behind the form's back, as a save by another admin would.
  const changeElsewhere = () =>
    Object.assign(stored.anna, { revision: '2', overage_cap_credit_micros: '8000000' })
  return { ...result, server, changeElsewhere }
}

it('saves a limit to the last micro, and compares limits by value', async () => {
  const { policy, server } = await openPolicy()
  // 5.0 credits are the stored 5000000 micros, so nothing counts as changed although the text
  // differs from '5'.
  policy.limit = '5.0'
  expect(policy.isDirty).toBe(false)
  // One micro above 9223372036854775807, the largest signed 64-bit integer: a change, but not one
  // that can be saved.
  policy.limit = '9223372036854.775808'
  expect(policy).toMatchObject({ isDirty: true, isSavable: false })
  policy.limit = '9223372036854.775807'
  await policy.saveLimit()
  expect(server.stored.anna.overage_cap_credit_micros).toBe('9223372036854775807')
  expect(policy).toMatchObject({ isDirty: false, isConflicted: false })
})

it('switches off with the stored limit, not the one being typed', async () => {
  const { policy, server } = await openPolicy()
  policy.limit = 'lots'
  policy.setEnabled(false)
  // The answer to the save resets the draft, which replaces the unreadable text with the stored 5
  // credits.
  await expect.poll(() => policy.limit).toBe('5')
  expect(server.stored.anna).toMatchObject({ overage_enabled: false, overage_cap_credit_micros: '5000000' })
})

it('counts each of several quick clicks on the switch, and brings none of them to another team', async () => {
  const { policy, server } = await openPolicy()
  // The promise's executor runs at once, so release is set before its first use; the exclamation
  // mark tells TypeScript so.
  let release!: () => void
  server.beforeSave = new Promise((resolve) => (release = resolve))
  for (const enabled of [false, true, false]) {
    expect(policy.isSwitchable).toBe(true)
    policy.setEnabled(enabled)
    expect(policy.isOn).toBe(enabled)
    // Lets the watchers run between clicks, so that each choice is noticed on its own while the
    // first save is held back.
    await nextTick()
  }
  release()
  await expect.poll(() => server.stored.anna.overage_enabled).toBe(false)

  server.beforeSave = new Promise((resolve) => (release = resolve))
  policy.setEnabled(true)
  await nextTick()
  policy.setEnabled(false)
  // The team changes while one save is held and a second choice waits. Revision '7' below shows
  // that neither reached ben.
  currentTeamId.value = 'ben'
  release()
  await expect.poll(() => policy).toMatchObject({ limit: '9', isOn: true, isEditable: true })
  expect(server.stored.ben).toMatchObject({ revision: '7', overage_enabled: true })
})

it("follows another admin's change while nothing is typed", async () => {
  const { policy, refresh, changeElsewhere } = await openPolicy()
  changeElsewhere()
  refresh()
  await expect.poll(() => policy.limit).toBe('8')
  expect(policy.isConflicted).toBe(false)
})

it('lets a limit be typed and saved while the policy is read again', async () => {
  const { policy, refresh, server } = await openPolicy()
  let release!: () => void
  server.beforeRead = new Promise((resolve) => (release = resolve))
  refresh()
  await expect.poll(() => policy).toMatchObject({ isLoading: true, isEditable: true })
  // The space is a group separator: 1500 credits times 1000000 make the 1500000000 micros expected
  // below.
  policy.limit = '1 500'
  const saving = policy.saveLimit()
  release()
  await saving
  expect(server.stored.anna.overage_cap_credit_micros).toBe('1500000000')
  await expect.poll(() => policy).toMatchObject({ limit: '1500', isDirty: false, isConflicted: false })
})

it('takes no change while the policy could not be read, and then goes on with the typed limit', async () => {
  const { policy, refresh, server } = await openPolicy()
  policy.limit = '6'
  server.isDown = true
  refresh()
  // The switch still shows the last policy read, but nothing can be edited until a read succeeds.
  await expect.poll(() => policy).toMatchObject({ hasLoadFailed: true, isOn: true, isEditable: false })
  server.isDown = false
  void policy.refetch()
  await expect.poll(() => policy).toMatchObject({ hasLoadFailed: false, limit: '6', isSavable: true })
})

it.each(['refresh', 'save'])('keeps a typed limit from replacing a change found by a %s', async (step) => {
  const { policy, refresh, server, changeElsewhere } = await openPolicy()
  policy.limit = '6'
  changeElsewhere()
  // The save runs into 409, as it expects revision '1' where '2' is stored; the refresh finds the
  // newer revision by reading. Both must end in the same conflict.
  if (step === 'save') await policy.saveLimit()
  else refresh()
  await expect
    .poll(() => policy)
    .toMatchObject({ limit: '6', isConflicted: true, isEditable: false, canReset: true })
  expect(server.stored.anna.overage_cap_credit_micros).toBe('8000000')
  policy.resetDrafts()
  await expect.poll(() => policy).toMatchObject({ limit: '8', isEditable: true })
})

it('keeps the late answer of one team out of the form of the next', async () => {
  const { policy, server } = await openPolicy()
  const success = vi.spyOn(toast, 'success')
  let release!: () => void
  server.beforeSave = new Promise((resolve) => (release = resolve))
  policy.limit = '6'
  const saving = policy.saveLimit()
  currentTeamId.value = 'ben'
  // The save was sent for anna and still lands there as 6000000 micros. Only its effect on the
  // form and the success toast are dropped, as ben's policy is shown by then.
  release()
  await saving
  await expect.poll(() => policy.limit).toBe('9')
  expect(server.stored.anna.overage_cap_credit_micros).toBe('6000000')
  expect(success).not.toHaveBeenCalled()
})

/*
 * Checks the limits of a workspace from the bounds of its disk to the request that saves them. The
 * dialog is mounted with canned answers, and the tests work it through the page as a user would:
 * free fields outside the cloud, a slider of classes within it. They then compare the bodies of
 * the PUT requests and the 'saved' events. The sizes are written in cores and GiB and converted by
 * one helper, so the expected bodies are in the server's units.
 */
import { client } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { DOMWrapper, flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import { currentTeamId } from '@/lib/api-client'
import { useCapabilitiesStore } from '@/store/capabilities'
import { bytesPerGiB as GIB } from '@/utils/computer-capacity'
import { diskBounds } from './resource-limits'
import WorkspaceResourceDialog from './workspace-resource-dialog.vue'

const SAVE = 'PUT /bots/b/container/metrics'
const READ = 'GET /bots/b/container/metrics'
const CLASSES = 'GET /workspace/classes'
const page = new DOMWrapper(document.body)
const button = (name: string) => page.findAll('button').find((each) => each.text() === name)!
/**
 * size(1.5, 2, 0) gives 1500 millicores, 2 GiB in bytes and a storage of 0, which means unlimited.
 */
const size = (cores: number, memory: number, disk: number) => ({
  cpu_millicores: cores * 1000,
  memory_bytes: memory * GIB,
  storage_bytes: disk * GIB,
})
const offer = (code: string, cores: number, memory: number) => ({
  code,
  name: code,
  ...size(cores, memory, 0),
})
const catalog = {
  classes: [
    offer('S', 2, 4),
    offer('M', 4, 8),
    offer('L', 6, 8),
    offer('XL', 8, 16),
    offer('Too large', 8.001, 16),
  ],
  max_cpu_milli: 10_000,
  max_memory_bytes: 64 * GIB,
  max_storage_bytes: 100 * GIB,
}

/**
 * The read of the metrics is added to the caller's own `answers` object and not to a copy, so a
 * test can change an answer after the dialog is open.
 */
async function openDialog(isCloud: boolean, desired: object, answers: Answers) {
  currentTeamId.value = 'team'
  const { wrapper } = await mountWithAnswers(
    WorkspaceResourceDialog,
    { botId: 'b', limits: { desired } },
    Object.assign(answers, { [READ]: { resource_limits: { desired } } }),
  )
  useCapabilitiesStore().cloudRuntime = isCloud
  await wrapper.setProps({ open: true })
  await flushPromises()
  const put = vi.spyOn(client, 'put')
  return { wrapper, sent: () => put.mock.calls.map(([{ body }]) => body) }
}

// The disk has 30 GiB and the plan 100. With 80 in use, the others hold 50, which leaves 50 for
// this disk. With 130 in use nothing is left, but the disk cannot shrink below its 30. An
// incomplete report is not reckoned with, so the plan alone sets the bound.
it.each([
  ['what the others leave', { storage_bytes: 80 * GIB }, 50, { used: 80, limit: 100, remaining: 20 }],
  ['its own size over quota', { storage_bytes: 130 * GIB }, 30, { used: 130, limit: 100, remaining: 0 }],
  ['the plan on an incomplete report', { storage_bytes: 80 * GIB, storage_complete: false }, 100, undefined],
])('bounds a disk by %s', (_name, usage, max, team) => {
  expect(diskBounds(30 * GIB, catalog, usage)).toEqual({ min: 30, max, team })
})

it('sends free limits in the units of the server, and says of the first bad field what is wrong', async () => {
  const done = vi.spyOn(toast, 'success')
  const refused = vi.spyOn(toast, 'error')
  const answer = { resource_limits: { requires_recreate: true } }
  const { wrapper, sent } = await openDialog(false, size(1.5, 10, 0), { [SAVE]: answer })
  const fields = page.findAll('input')
  expect(fields.map(({ element }) => element.value)).toEqual(['1.5', '10', ''])

  // Two fields are wrong at once, but the message must be about the memory, which comes first, and
  // nothing may be sent.
  await fields[1]!.setValue('-1')
  await fields[2]!.setValue('abc')
  await page.get('form').trigger('submit')
  await flushPromises()
  expect(JSON.stringify(refused.mock.calls)).toContain('Memory (GiB) must be zero or a positive number.')
  expect(sent()).toEqual([])

  await fields[1]!.setValue(' 2 ')
  await fields[2]!.setValue('')
  await page.get('form').trigger('submit')
  await expect.poll(() => wrapper.emitted('saved')).toEqual([[answer]])
  expect(sent()).toEqual([{ resource_limits: size(1.5, 2, 0) }])
  expect(done.mock.lastCall?.[0]).toBe('Resource limits saved. Rebuild to apply them.')
})

it('finds the present class in a late catalog, and saves only a confirmed class within the quota', async () => {
  // The team uses 8 of 10 cores and 16 of 64 GiB, this workspace's 4 and 8 included. It can
  // therefore have up to 10 - 8 + 4 = 6 cores and 64 - 16 + 8 = 56 GiB.
  const answers: Answers = { [CLASSES]: 503, 'GET /workspace/resource-usage': size(8, 16, 80), [SAVE]: {} }
  const { wrapper, sent } = await openDialog(true, size(4, 8, 30), answers)
  await expect.poll(() => page.text()).toContain('Could not load available Computer configurations.')
  expect(button('Save limits').element.disabled).toBe(true)
  answers[CLASSES] = catalog
  await button('Retry').trigger('click')
  const slider = () => page.get('[role=slider]')
  await expect.poll(() => slider().attributes('aria-valuetext')).toBe('M, 4 Cores · 8 GB')

  // End goes to the last class on offer. That is XL, so the class with 8.001 cores is not on the
  // slider.
  await slider().trigger('keydown', { key: 'End' })
  expect(slider().attributes('aria-valuetext')).toBe('XL, 8 Cores · 16 GB')
  expect(page.text()).toContain('up to 6 vCPU · 56.0 GiB')
  // XL needs 8 cores where 6 are possible. It can be looked at but not saved.
  expect(button('Save limits').element.disabled).toBe(true)

  // One step back is L, whose 6 cores just fit. Submitting then only asks for a confirmation, and
  // the request goes out after 'Restart and apply', with the disk still at 30 GiB.
  await slider().trigger('keydown', { key: 'PageDown' })
  await page.get('form').trigger('submit')
  await button('Save limits').trigger('click')
  await expect.poll(() => page.text()).toContain('Restart and apply')
  expect(sent()).toEqual([])
  await button('Restart and apply').trigger('click')
  await expect.poll(() => wrapper.emitted('saved')).toHaveLength(1)
  expect(sent()).toEqual([{ resource_limits: size(6, 8, 30) }])
})

it('drops the answer for a team that the user has left', async () => {
  let answer = (_metrics: object) => {}
  const slow = new Promise((resolve) => (answer = resolve))
  const { wrapper } = await openDialog(false, size(1, 1, 1), { [SAVE]: slow })
  await page.get('form').trigger('submit')
  // The team changes while the save is under way. Once Cancel can be used again, the answer has
  // been dealt with, and only then does the missing event prove anything.
  currentTeamId.value = 'another'
  answer({})
  await expect.poll(() => button('Cancel').element.disabled).toBe(false)
  expect(wrapper.emitted('saved')).toBeUndefined()
})

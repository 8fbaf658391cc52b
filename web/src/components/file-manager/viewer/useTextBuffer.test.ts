import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { computed, ref } from 'vue'
import { i18nReady } from '@/i18n'
import type { UnsavedText } from '@/store/workspace-tabs'
import { createDisk, pass, refusal, settled } from '../disk.fixtures'
import { syncContainerTextFileCache } from '../sync/useContainerTextFileQuery'
import { useTextBuffer } from './useTextBuffer'

const POLLS = 4100
const unreachable = () => refusal(503, 'workspace.unreachable')

beforeAll(() => i18nReady)

async function open(disk: ReturnType<typeof createDisk>, resume?: UnsavedText) {
  const readonly = ref(false)
  const visible = ref(true)
  let signal: () => unknown = () => {}
  const buffer = disk.run(() =>
    useTextBuffer({
      botId: 'mira',
      path: '/data/a.txt',
      visible: () => visible.value,
      readonly: () => readonly.value,
      outside: { lastEvent: computed(() => undefined), onChange: (listener) => (signal = listener) },
      resume,
    }),
  )
  await pass()
  const { state } = buffer
  return {
    ...buffer,
    readonly,
    visible,
    signal: () => signal(),
    shown: () => [state.content, state.conflictState, state.diskState],
  }
}

async function edited() {
  const disk = createDisk('first')
  const buffer = await open(disk)
  buffer.state.content = 'mine'
  return { disk, buffer }
}

it('takes what is typed into a new file while it is still read', async () => {
  const disk = createDisk('')
  disk.delays.set('read', 1000)
  const empty = { content: '', revision: 'r1', size: 0 }
  disk.run(() => syncContainerTextFileCache(useQueryCache(), 'mira', '/data/a.txt', empty))
  const buffer = await open(disk)
  expect(buffer.isReadonly.value).toBe(false)
  buffer.state.content = 'mine'
  await pass(1000)
  expect(buffer.shown()).toEqual(['mine', 'none', 'available'])
  await settled(buffer.save())
  expect(disk.writes).toEqual([{ content: 'mine', expectedRevision: 'r1' }])
})

describe('a change from outside', () => {
  it('goes into a clean buffer silently, and stops at an edited one until the user decides', async () => {
    const disk = createDisk('first')
    const buffer = await open(disk)
    disk.set('second')
    await pass(POLLS)
    expect(buffer.shown()).toEqual(['second', 'none', 'available'])

    buffer.state.content = 'mine'
    disk.set('theirs')
    await pass(POLLS)
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
    expect([await settled(buffer.save()), disk.writes]).toEqual([false, []])

    expect(await settled(buffer.save({ force: true }))).toBe(true)
    expect(disk.writes).toEqual([{ content: 'mine' }])
    expect(buffer.shown()).toEqual(['mine', 'none', 'available'])
  })

  it('holds a save back in the notice, whose buttons no toast may cover, and by a toast where no notice is seen', async () => {
    const { disk, buffer } = await edited()
    const error = vi.spyOn(toast, 'error')
    disk.set('theirs')
    await pass(POLLS)
    await settled(buffer.save())
    expect([buffer.state.isSaveHeldBack, error.mock.calls.length]).toEqual([true, 0])
    buffer.visible.value = false
    await settled(buffer.save())
    expect(error).toHaveBeenCalledOnce()
  })

  it('that no poll has seen yet refuses the save, and can be compared at once', async () => {
    const { disk, buffer } = await edited()
    const error = vi.spyOn(toast, 'error')
    disk.set('theirs')
    expect([await settled(buffer.save()), disk.text()]).toEqual([false, 'theirs'])
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
    // A toast would lie on the buttons of the notice.
    expect(error).not.toHaveBeenCalled()
  })

  it('makes an open comparison stale; closing it leads back to the chip, and a reload takes the disk', async () => {
    const { disk, buffer } = await edited()
    disk.set('theirs')
    await pass(POLLS)
    await settled(buffer.openCompare())
    disk.set('theirs again')
    await pass(POLLS)
    expect(buffer.state).toMatchObject({ compared: { content: 'theirs' }, compareStale: true })

    buffer.closeCompare()
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
    await settled(buffer.acceptDiskVersion())
    expect(buffer.shown()).toEqual(['theirs again', 'none', 'available'])
  })

  it('is not assumed after a shell command that left the file alone', async () => {
    const { disk, buffer } = await edited()
    buffer.signal()
    await pass()
    expect(await settled(buffer.save())).toBe(true)
    expect(disk.writes).toEqual([{ content: 'mine', expectedRevision: 'r1' }])
  })

  it('is noticed by edits that come back from another bot', async () => {
    const disk = createDisk('first')
    disk.set('theirs')
    const buffer = await open(disk, { content: 'mine', originalContent: 'first', baseRevision: 'r1' })
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
  })
})

describe('a disk that fails', () => {
  it('takes no text and no save until the first read has worked, which it then tries by itself', async () => {
    const disk = createDisk('precious')
    disk.failures.set('read', unreachable)
    const buffer = await open(disk)
    expect([buffer.isReadonly.value, ...buffer.shown()]).toEqual([true, '', 'chip', 'stale'])
    await settled(buffer.save({ force: true }))
    expect(disk.writes).toEqual([])

    disk.failures.clear()
    await pass(POLLS)
    expect([buffer.isReadonly.value, ...buffer.shown()]).toEqual([false, 'precious', 'none', 'available'])
  })

  it.each([
    ['takes no save of a text in another encoding, which would lose its characters', 4, []],
    [
      'saves a text that holds the replacement character itself',
      6,
      [{ content: 'tea', expectedRevision: 'r2' }],
    ],
  ])('%s', async (_case, size, writes) => {
    const disk = createDisk('')
    disk.set('caf\uFFFD', size)
    const buffer = await open(disk)
    buffer.state.content = 'tea'
    await settled(buffer.save())
    expect([buffer.isReadonly.value, disk.writes]).toEqual([writes.length === 0, writes])
  })

  it('keeps the edits over "Try again"', async () => {
    const { disk, buffer } = await edited()
    disk.failures.set('stat', unreachable)
    await pass(POLLS)
    expect(buffer.shown()).toEqual(['mine', 'chip', 'stale'])
    // Nothing is known of a change.
    expect(buffer.state.observedExternalRevision).toBe('')
    await settled(buffer.tryAgain())
    expect(buffer.shown()).toEqual(['mine', 'none', 'available'])
  })

  it('has no "Save anyway" replace what was written meanwhile, until the notice has told of it', async () => {
    const { disk, buffer } = await edited()
    disk.failures.set('stat', unreachable)
    await pass(POLLS)
    disk.set('theirs')
    disk.failures.clear()
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([false, 'theirs'])
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([true, 'mine'])
  })

  it('has no "Save anyway" replace a version that came after the notice', async () => {
    const { disk, buffer } = await edited()
    disk.set('theirs')
    await pass(POLLS)
    disk.set('theirs again')
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([false, 'theirs again'])
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([true, 'mine'])
  })

  it('takes a busy workspace for a failed save, not for a conflict', async () => {
    const { disk, buffer } = await edited()
    const error = vi.spyOn(toast, 'error')
    disk.failures.set('write', () => refusal(409, 'workspace.busy'))
    expect(await settled(buffer.save())).toBe(false)
    expect(buffer.shown()).toEqual(['mine', 'none', 'available'])
    expect(error).toHaveBeenCalledOnce()
  })
})

describe('a deleted file', () => {
  it('is restored from the buffer, even an unedited one', async () => {
    const disk = createDisk('first')
    const buffer = await open(disk)
    disk.set(null)
    await pass(POLLS)
    expect(buffer.shown()).toEqual(['first', 'chip', 'deleted'])
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([true, 'first'])
  })

  it('is not restored over one that has taken its place meanwhile', async () => {
    const { disk, buffer } = await edited()
    disk.set(null)
    await pass(POLLS)
    disk.set('new')
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([false, 'new'])
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
  })
})

describe('a save', () => {
  it('writes a long text whole', async () => {
    const { disk, buffer } = await edited()
    buffer.state.content = `"Krän"\n${'😀'.repeat(600_000)}`
    await settled(buffer.save())
    expect(disk.text() === buffer.state.content).toBe(true)
  })

  it('leaves the file unsaved when typing went on, even back to the former text', async () => {
    const { disk, buffer } = await edited()
    disk.delays.set('write', 20)
    const saving = buffer.save()
    buffer.state.content = 'first'
    expect(buffer.isDirty.value).toBe(true)
    expect([await settled(saving), buffer.isDirty.value, disk.text()]).toEqual([false, true, 'mine'])
  })

  it('speaks of no conflict with an earlier one whose answer was lost', async () => {
    const { disk, buffer } = await edited()
    const error = vi.spyOn(toast, 'error')
    disk.set('mine')
    await settled(buffer.save())
    expect(buffer.shown()).toEqual(['mine', 'none', 'available'])
    expect([buffer.isDirty.value, error.mock.calls]).toEqual([false, []])

    buffer.state.content = 'mine again'
    disk.set('theirs')
    await settled(buffer.save())
    expect(buffer.shown()).toEqual(['mine again', 'chip', 'available'])
  })

  it('whose answer was lost is one’s own, and the next one goes on from there', async () => {
    for (const isSeenByPoll of [true, false]) {
      const { disk, buffer } = await edited()
      disk.failures.set('write', unreachable)
      await settled(buffer.save())
      disk.failures.clear()
      disk.set('mine')
      buffer.state.content = 'mine and more'
      if (isSeenByPoll) await pass(POLLS)
      expect(buffer.shown()).toEqual(['mine and more', 'none', 'available'])
      await settled(buffer.save())
      await pass()
      expect([disk.text(), ...buffer.shown()]).toEqual([
        'mine and more',
        'mine and more',
        'none',
        'available',
      ])
    }
  })

  it('of edits that came back after a reload waits until the two versions were compared', async () => {
    const { disk, buffer } = await edited()
    disk.set('theirs')
    await pass(POLLS)
    await settled(buffer.acceptDiskVersion())
    buffer.state.content = 'mine'
    buffer.compareAgain()
    await pass(POLLS)
    expect([await settled(buffer.save()), disk.text()]).toEqual([false, 'theirs'])
    expect(buffer.shown()).toEqual(['mine', 'chip', 'available'])
    expect([await settled(buffer.save({ force: true })), disk.text()]).toEqual([true, 'mine'])
  })

  it('does not pass for done once the permission is gone', async () => {
    const { disk, buffer } = await edited()
    buffer.readonly.value = true
    expect([await buffer.save(), disk.writes]).toEqual([false, []])
  })

  it('wins over the older answer of a read that overlapped it', async () => {
    const { disk, buffer } = await edited()
    disk.delays.set('read', 500)
    buffer.signal()
    await pass()
    await settled(buffer.save())
    await pass(500)
    expect(buffer.shown()).toEqual(['mine', 'none', 'available'])
  })

  it('reaches the other viewers of the file at once', async () => {
    const { disk, buffer } = await edited()
    const [clean, dirty] = [await open(disk), await open(disk)]
    dirty.state.content = 'other'
    await settled(buffer.save())
    expect([clean.shown(), dirty.shown()]).toEqual([
      ['mine', 'none', 'available'],
      ['other', 'chip', 'available'],
    ])
  })
})

it('rests after a long read, but goes on looking at the file', async () => {
  const disk = createDisk('first')
  await open(disk)
  disk.delays.set('read', 2000)
  const [stats, reads] = [disk.count('stat'), disk.count('read')]
  for (let second = 0; second < 48; second++) {
    disk.set(`line ${second}`)
    await pass(1000)
  }
  expect(disk.count('stat') - stats).toBeGreaterThan(15)
  expect(disk.count('read') - reads).toBeLessThan(6)
})

it('shares one poll among viewers, and reads an unchanged or missing file no more', async () => {
  const disk = createDisk('first')
  await open(disk)
  await open(disk)
  for (const content of ['second', null]) {
    disk.set(content)
    await pass(2 * POLLS)
    const [stats, reads] = [disk.count('stat'), disk.count('read')]
    await pass(20_000)
    expect([disk.count('stat') - stats, disk.count('read') - reads]).toEqual([10, 0])
  }
})

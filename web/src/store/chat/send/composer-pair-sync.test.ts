/*
 * Checks how reads, saves and sends of the composer's pair give way to one another. Requests are
 * mostly answered by hand, so a test decides what overlaps, and `log` records which of them really
 * went out and in what order. `shown` starts as `chosen` and changes when the sync accepts a
 * value, which makes an unchanged `shown` the sign of a refused or overtaken answer. `takesReads`
 * probes at a given moment whether a read would be accepted. The sync, `shown` and `log` are
 * renewed before each test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { settled } from '@/utils/time.fixtures'
import { type ComposerPairSync, createComposerPairSync } from './composer-pair-sync'

let sync: ComposerPairSync
/** What the composer shows, and what the server was asked, in order. */
let shown: string
let log: string[]

beforeEach(() => {
  sync = createComposerPairSync()
  shown = 'chosen'
  log = []
})

/** Begins a send at once. The returned function ends it. */
function beginSend() {
  const send = sync.prepareSend()
  send.begin()
  return (confirmed: boolean) => {
    send.finish(confirmed)
    send.release()
  }
}

const show = (pair: string) => {
  shown = pair
}

/** A request that is answered by hand. */
function request(name: string) {
  let answer!: (pair: string) => void
  let fail!: (failure: unknown) => void
  const answered = new Promise<string>((resolve, reject) => {
    answer = resolve
    fail = reject
  })
  const send = () => {
    log.push(name)
    return answered
  }
  return { send, answer, fail }
}

function read(name = 'read') {
  const load = request(name)
  const done = sync.refresh(load.send, show)
  return { ...load, done }
}

function save(pair: string) {
  // Both requests are logged when they are sent, not when they are created, so a save that is
  // overtaken before it starts leaves no trace in `log`.
  const [load, write] = [request(`load for ${pair}`), request(`save ${pair}`)]
  const onError = vi.fn<(failure: unknown) => void>()
  const done = sync.write(load.send, write.send, show, onError)
  return { load, write, onError, done }
}

/**
 * Leaves a choice that the server does not hold, after which reads are refused until something
 * makes up for it or drops it.
 */
async function saveInVain() {
  const { load, done } = save('chosen')
  load.fail('offline')
  await done
}

/** Whether the composer would now take over what the server holds. */
async function takesReads() {
  const before = shown
  await sync.refresh(async () => 'from the server', show)
  const taken = shown === 'from the server'
  // Put back so that the probe can be used in the middle of a test without changing what is
  // checked next.
  shown = before
  return taken
}

describe('a read', () => {
  it('shows what the server holds', async () => {
    const { answer, done } = read()
    expect(sync.refreshing.value).toBe(true)
    answer('saved')
    await done
    expect([shown, sync.refreshing.value]).toEqual(['saved', false])
  })

  it('that fails changes nothing', async () => {
    const { fail, done } = read()
    fail('offline')
    await done
    expect([shown, sync.refreshing.value, await takesReads()]).toEqual(['chosen', false, true])
  })

  it.each<[string, () => unknown]>([
    ['a save', () => save('new')],
    [
      'a finished save',
      () =>
        sync.write(
          async () => '',
          async () => 'chosen',
          show,
        ),
    ],
    ['a send', () => beginSend()],
    ['a finished send', () => beginSend()(true)],
    ['a prepared send', () => sync.prepareSend()],
    ['a hold that is over', () => sync.holdReads()()],
    ['a reset of the view', () => sync.invalidate()],
  ])('is overtaken by %s', async (_name, happen) => {
    const { answer, done } = read()
    // The finished save returns a promise to wait for; the unfinished one stays open, since its
    // `done` is not awaited here.
    await (happen() as Promise<void> | undefined)
    answer('old')
    await done
    expect([shown, sync.refreshing.value]).toEqual(['chosen', false])
  })

  it('is overtaken by a send that begins late', async () => {
    const send = sync.prepareSend()
    send.release()
    await sync.write(
      async () => '',
      async () => 'chosen',
      show,
    )
    // Preparing and releasing the send lie before this read, and so does the save, which leaves
    // `begin` as what overtakes it.
    const { answer, done } = read()
    send.begin()
    answer('old')
    await done
    expect(shown).toBe('chosen')
  })

  it('waits for every hold', async () => {
    const [release, releaseOther] = [sync.holdReads(), sync.holdReads()]
    release()
    // A second release of the same hold must not count, or it would lift the other one as well.
    release()
    expect(await takesReads()).toBe(false)
    releaseOther()
    expect(await takesReads()).toBe(true)
  })

  it('is overtaken by a later one, which alone ends the refreshing', async () => {
    const [first, second] = [read('first'), read('second')]
    first.answer('old')
    await first.done
    // The older read is over, but `refreshing` has to stay on for the one still open.
    expect([shown, sync.refreshing.value]).toEqual(['chosen', true])
    second.answer('new')
    await second.done
    expect([shown, sync.refreshing.value]).toEqual(['new', false])
  })
})

describe('a save', () => {
  it('goes against the record as it is then, and refuses reads meanwhile', async () => {
    const { load, write, done } = save('a')
    await settled()
    expect(log).toEqual(['load for a'])
    load.answer('before')
    await settled()
    // The write is not answered yet, so a read now could bring back the old record over the new
    // choice.
    expect(await takesReads()).toBe(false)
    write.answer('a as saved')
    await done
    expect([shown, await takesReads()]).toEqual(['a as saved', true])
  })

  it('gives way to the next one', async () => {
    const [first, second] = [save('a'), save('b')]
    first.load.answer('')
    second.load.answer('')
    second.write.answer('b')
    await Promise.all([first.done, second.done])
    // The first save was replaced before it started, so neither its load nor its write went out,
    // though its load had an answer ready.
    expect([shown, log]).toEqual(['b', ['load for b', 'save b']])
  })

  it('that is already with the server comes first, but is no longer shown', async () => {
    const first = save('a')
    first.load.answer('')
    // Lets `save a` reach the server before the next choice is made; from then on the next save
    // has to wait for it.
    await settled()
    const second = save('b')
    await settled()
    expect(log).toEqual(['load for a', 'save a'])
    first.write.answer('a')
    await first.done
    expect(shown).toBe('chosen')
    second.load.answer('a')
    second.write.answer('b')
    await second.done
    expect(shown).toBe('b')
  })

  it('makes up for one that failed', async () => {
    await saveInVain()
    await sync.write(
      async () => '',
      async () => 'saved',
      show,
    )
    expect([shown, await takesReads()]).toEqual(['saved', true])
  })

  it('keeps the choice on screen after a failure, and lets the handler read at once', async () => {
    const { load, write, onError, done } = save('a')
    load.answer('')
    await settled()
    // Dropping the unsaved choice first is what lets the read in the handler through.
    onError.mockImplementation(() => {
      sync.dropUnsavedChoice()
      void sync.refresh(async () => 'the newer choice', show)
    })
    write.fail('conflict')
    await done
    await settled()
    expect(onError).toHaveBeenCalledExactlyOnceWith('conflict')
    expect(shown).toBe('the newer choice')

    // With a handler that does nothing, the failed choice keeps reads out until the view is reset.
    await saveInVain()
    expect(await takesReads()).toBe(false)
    sync.invalidate()
    expect(await takesReads()).toBe(true)
  })

  it('that was overtaken fails in silence', async () => {
    const { load, onError, done } = save('a')
    await settled()
    sync.invalidate()
    load.fail('offline')
    await done
    expect(onError).not.toHaveBeenCalled()
    // No unsaved choice remains from the overtaken save, or this read would be refused.
    expect(await takesReads()).toBe(true)
  })

  it('goes on after a handler that throws', async () => {
    const first = save('a')
    first.onError.mockImplementation(() => {
      throw new Error('handler')
    })
    first.load.fail('offline')
    // The error reaches the caller of the write, but must not block the save after it.
    await expect(first.done).rejects.toThrow('handler')
    const second = save('b')
    second.load.answer('')
    second.write.answer('b')
    await second.done
    expect(shown).toBe('b')
  })
})

describe('a send', () => {
  it('goes ahead of the saves that come after it', async () => {
    const [first, second] = [sync.prepareSend(), sync.prepareSend()]
    first.begin()
    save('a')
    await settled()
    // The second send has not begun, so releasing it is enough; the save still waits for the
    // first, which has begun and has to finish.
    second.release()
    await settled()
    expect(log).toEqual([])
    first.finish(true)
    await settled()
    expect(log).toEqual(['load for a'])
  })

  it('replaces a save that runs', async () => {
    const { load, done } = save('a')
    await settled()
    const finish = beginSend()
    // The load is answered, yet the write does not follow: the send has taken the save's place.
    load.answer('')
    await done
    finish(true)
    expect([log, shown, await takesReads()]).toEqual([['load for a'], 'chosen', true])
  })

  it('refuses reads until it is finished and released, however often either is said', async () => {
    const [send, other] = [sync.prepareSend(), sync.prepareSend()]
    send.begin()
    send.begin()
    send.release()
    send.release()
    other.finish(false)
    expect(await takesReads()).toBe(false)
    other.release()
    expect(await takesReads()).toBe(false)
    send.finish(false)
    send.finish(false)
    expect(await takesReads()).toBe(true)
    // Had the repeated calls above counted twice, this next send might no longer keep reads out.
    const next = beginSend()
    expect(await takesReads()).toBe(false)
    next(false)
    expect(await takesReads()).toBe(true)
  })

  it.each([
    ['brings a choice to the server that could not be saved', [true], true],
    ['does so also when that is learnt late', [false, true], true],
    ['that fails leaves the choice unsaved', [false], false],
  ])('%s', async (_name, outcomes, isSaved) => {
    await saveInVain()
    const send = sync.prepareSend()
    send.begin()
    for (const isConfirmed of outcomes) send.finish(isConfirmed)
    send.release()
    expect(await takesReads()).toBe(isSaved)
  })

  it('confirms no choice that was made after it was prepared', async () => {
    const send = sync.prepareSend()
    const later = save('later')
    send.begin()
    later.load.fail('offline')
    // Confirmed once before the failure is dealt with and once after; the send was prepared before
    // the choice, so neither confirmation covers it.
    send.finish(true)
    await later.done
    send.finish(true)
    send.release()
    expect(await takesReads()).toBe(false)
  })
})

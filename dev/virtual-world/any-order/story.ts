/*
 * Plays one random run of the chat and then looks for faults in it. `play` puts one or two persons
 * on a single device, mixes their actions with trouble in the network, and ends in `#calmDown`, so
 * that the run can settle before `faults` is called. `faults` compares what the windows show with
 * the server's state and hands the typed, returned and stored texts to `ledgerFaults`. It opens
 * chats and moves the clock as it goes, so it changes the windows that it checks; `close` comes
 * after it.
 */
import { liveSession } from '../../server/chat/live'
import { activeRun } from '../../server/chat/run'
import { setPace } from '../../server/chat/pace'
import { botIds } from '../../server/world/bots'
import { chats } from '../../server/world/chats'
import type { UITurn } from '@/store/chat/types'
import type { Chance } from '../chance'
import type { VirtualClock } from '../clock'
import { Device } from '../device'
import { FINE, type Network, type Weather } from '../network'
import { ledgerFaults } from './ledger'
import { Person } from './person'

/**
 * About 17% of requests fail here and 2.5% in `RAIN`; each failure has an even chance of striking
 * before the server took the request or after.
 */
const STORM: Weather = { latencyMs: 400, failsOneIn: 6, garblesOneIn: 5 }
const RAIN: Weather = { latencyMs: 120, failsOneIn: 40, garblesOneIn: 15 }
const BOTS = [botIds.atlas, botIds.mira]

/** Lets people, the network and the server act at random, then checks that all pages agree with the server. */
export class Story {
  readonly people: Person[] = []
  readonly #events: string[] = []
  readonly #device = new Device()
  /**
   * Ids of the controls that the server reported as applied, noted even when the frame never
   * reaches the page.
   */
  readonly #appliedControls = new Set<string>()

  constructor(
    readonly network: Network,
    readonly clock: VirtualClock,
    readonly chance: Chance,
  ) {}

  note(what: string) {
    this.#events.push(`${new Date().toISOString().slice(14, 23)} ${what}`)
  }

  async play() {
    const { chance, clock, network } = this
    setPace(network.state, chance.pick([0, 0.05, 1]))
    const windows = chance.oneIn(3) ? 2 : 1
    let written = 0
    for (let index = 0; index < windows; index++) {
      this.people.push(
        new Person({ network, device: this.#device, chance, botIds: BOTS, nextNumber: () => ++written }),
      )
    }
    network.onServerFrame = (frame) => {
      if (frame.includes('"applied":true')) this.#appliedControls.add(JSON.parse(frame).control_id)
    }
    await clock.advance(chance.upTo(1500))
    network.weather = chance.pick([FINE, RAIN, STORM])
    // The limit isn't rounded: 4 + 2.3 lets `step` run from 0 to 6, which is 7 steps. A run has
    // from 4 to 20.
    const steps = 4 + chance.upTo(16)
    for (let step = 0; step < steps; step++) {
      if (chance.oneIn(6)) this.#disturb()
      else chance.pick(this.people).act()
      await clock.advance(chance.oneIn(4) ? chance.upTo(8000) : chance.upTo(400))
    }
    await this.#calmDown()
  }

  #disturb() {
    const { chance, network } = this
    // `death` stands twice, so it comes up in 2 of 6 draws. `silence` kills the lines as well, by
    // the last branch, since `isSilent` alone affects only what starts afterwards.
    const kind = chance.pick(['cut', 'restart', 'outage', 'death', 'death', 'silence'])
    this.note(kind)
    if (kind === 'restart') network.restartServer()
    else if (kind === 'cut' || kind === 'outage') network.cutLines()
    else network.killLines()
    if (kind === 'outage') {
      network.isServerUp = false
      setTimeout(() => (network.isServerUp = true), chance.upTo(20_000))
    } else if (kind === 'silence') {
      network.isSilent = true
      setTimeout(() => (network.isSilent = false), chance.upTo(20_000))
    }
  }

  /** Lets the network recover, and stops the runs that would wait for ever. */
  async #calmDown() {
    const { clock, network } = this
    // An outage or a silence ends within 20 s, so this wait outlasts any that is still going on.
    await clock.advance(20_000)
    network.weather = FINE
    // Gives up after 20 rounds, so a call that hangs for good ends up in `faults` instead of
    // keeping this loop going.
    for (let round = 0; round < 20; round++) {
      await clock.advance(20_000)
      const running = [...chats(network.state).keys()].flatMap((id) => activeRun(network.state, id) ?? [])
      // A message that waits for its turn may start a run when all others have ended.
      if (running.length === 0 && this.#hangingCalls().length === 0) break
      for (const run of running) run.stop()
    }
    await clock.advance(60_000)
  }

  /** Describes every fault that was found. */
  async faults(): Promise<string[]> {
    // A reply in another bot's chat, which the user has left, is settled only when they come back.
    const disagreements = await this.#disagreements()
    return [...disagreements, ...this.#hangingCalls(), ...this.#lostAndDoubled()]
  }

  #hangingCalls() {
    return this.people.flatMap(({ typed }) =>
      typed
        .filter(({ result, isPageGone }) => !result && !isPageGone)
        .map(({ text }) => `still waits for "${text}"`),
    )
  }

  async #disagreements() {
    const faults: string[] = []
    for (const person of this.people) {
      const { sessionId } = person.target
      await this.#retryFailedLoad(person)
      if (sessionId) faults.push(...this.#compare(person, sessionId, 'on screen'))
      for (const botId of BOTS) {
        person.switchBot(botId)
        await this.clock.advance(8000)
        const sessions = [...chats(this.network.state).values()].filter(
          ({ record }) => record.bot_id === botId,
        )
        for (const { record } of sessions) {
          if (!this.#wasTouched(record.id)) continue
          person.window.show(record.id)
          await this.clock.advance(1000)
          await this.#retryFailedLoad(person)
          faults.push(...this.#compare(person, record.id, 'opened again'))
        }
        person.window.show(null)
        await this.clock.advance(0)
      }
    }
    return faults
  }

  /** Reads the history again if that failed, as the screen offers. */
  async #retryFailedLoad({ window, target }: Person) {
    if (!target.sessionId || !window.chat.chatView(target).initialLoadFailed.value) return
    window.chat.retryInitialSessionLoad(target.botId, target.sessionId).catch(() => {})
    await this.clock.advance(1000)
  }

  /**
   * The last test compares ISO times as text with the hour at which the clock starts, so a turn
   * written during the run counts and an older one doesn't.
   */
  #wasTouched(sessionId: string) {
    const turns = chats(this.network.state).get(sessionId)?.turns ?? []
    const wasWrittenTo = this.people.some(({ typed }) => typed.some((entry) => entry.sessionId === sessionId))
    // A chat whose only message was taken back stays for as long as it can't be deleted.
    return wasWrittenTo || turns.length === 0 || turns.some(({ timestamp }) => timestamp >= '2024-05-06T08')
  }

  #compare(person: Person, sessionId: string, when: string) {
    const { window, target } = person
    // With nothing stored, all that is shown is compared, so a leftover line is a difference.
    const stored = wordsOf(chats(this.network.state).get(sessionId)?.turns.slice(-PAGE_SIZE) ?? [])
    if (!chats(this.network.state).has(sessionId)) return []
    // Older turns may be there as well, when some have been added since the page was read.
    const shown = wordsOf(this.#stayingTurns(person, sessionId)).slice(-stored.length || undefined)
    if (JSON.stringify(stored) === JSON.stringify(shown)) return []
    // Counts equal lines from the end: for stored a, b, c and shown a, x, c it is 1. It is -1 if
    // no stored line differs, which `Math.max` below turns into 0.
    const same = stored.toReversed().findIndex((line, index) => line !== shown.at(-1 - index))
    // Leaves out the equal end and keeps up to three lines before it, so the last line printed is
    // where the two differ; in that example a, b against a, x.
    const tail = (lines: string[]) =>
      lines
        .slice(0, lines.length - Math.max(0, same))
        .slice(-3)
        .map((line) => line.slice(0, 80))
    const { loadingMessages } = window.chat.chatView(target).transcript
    const state = loadingMessages.value ? 'still loading' : when
    return [
      `${state}, window ${this.people.findIndex((each) => each.window === window)} shows of ${sessionId}, but for the last ${same} lines,\n  ${tail(shown).join('\n  ')}\nand the server has\n  ${tail(stored).join('\n  ')}`,
    ]
  }

  /** A retry or an edit that failed at once is shown until the next reply, though the history has the old turns. */
  #stayingTurns({ turns: all }: Person, sessionId: string) {
    const { run } = liveSession(this.network.state, '', sessionId)
    const isStored = chats(this.network.state)
      .get(sessionId)
      ?.turns.some(({ turn_id }) => turn_id === run?.turn_id)
    // Only when the live run has a turn that the history lacks are the turns of that run left out;
    // all others stay.
    const turns = all.filter((turn) => isStored || !run || turn.runtimeRunId !== run.run_id)
    return turns as readonly UITurn[]
  }

  #lostAndDoubled() {
    const stored = [...chats(this.network.state).values()].flatMap(({ turns }) =>
      turns.flatMap(({ role, text }) => (role === 'user' && text ? text : [])),
    )
    const { people } = this
    const answers = people.flatMap((person) => [...person.answers])
    return ledgerFaults({
      typed: people.flatMap((person) => person.typed),
      answers: answers.map(([, answer]) => answer),
      receipts: people.flatMap((person) => person.receipts),
      stored,
      appliedAnswers: answers.flatMap(([id, { text }]) => (this.#appliedControls.has(id) ? text : [])),
      givenUp: people.flatMap((person) => person.givenUp),
      deleted: new Set(people.flatMap((person) => [...person.deleted])),
    })
  }

  close() {
    for (const { window } of this.people) window.close()
  }

  toString() {
    // Each line starts with its time in a fixed width, so sorting as text merges the logs by time;
    // the hour isn't part of it.
    const did = this.people.flatMap((person, index) => person.did.map((what) => `${what} (window ${index})`))
    return [...did, ...this.#events].sort().join('\n')
  }
}

const PAGE_SIZE = 30

/** The visible words of a transcript. */
function wordsOf(turns: readonly UITurn[]): string[] {
  // A turn becomes a line such as `user: message 7`. System turns and assistant turns without
  // words are left out, so a reply that is still empty makes no difference.
  return turns
    .map(({ role, text, messages = [] }) => {
      const words = messages.map((block) =>
        block.type === 'text' || block.type === 'reasoning'
          ? block.content
          : block.type === 'tool'
            ? block.name
            : '',
      )
      return `${role}: ${role === 'user' ? text : words.join('')}`
    })
    .filter((line) => !/^(system|assistant: $)/.test(line))
}

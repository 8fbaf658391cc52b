/*
 * Plays a user at one chat window: `act` draws one action by weight, and that action drives the
 * chat store through `window`. `#await` and `#type` tie a text to the request that it caused,
 * while public collections gather what was typed, replaced, deleted or shown again. These belong
 * to the person and not to the page, so they go on growing when `reload` puts another window in
 * place. The random choices share one `chance`, so an added or moved draw changes what follows in
 * a run.
 */
import type { SendMessageResult, ToolCallBlock, UserInputQuestion } from '@/store/chat/types'
import type { Chance } from '../chance'
import { openComposers, type Receipt } from '../composers'
import type { Device } from '../device'
import type { Network } from '../network'
import { type ChatWindow, openWindow } from '../window'
import type { Typed } from './ledger'

export interface Surroundings {
  network: Network
  device: Device
  chance: Chance
  botIds: readonly string[]
  /**
   * Must give a new number at each call for all persons together, since the number is what tells
   * `message 7` from other texts.
   */
  nextNumber: () => number
}

/** Prompts that choose a reply. A number behind them makes each text unique. */
const PROMPTS = ['long 200 100', 'silence', 'lost', 'drop']
const FIXED_PROMPTS = [
  'approval',
  'question short',
  'fail',
  'fail early',
  'refuse',
  'refuse with error',
  'drop early',
]

/** A user who acts in one window, in random order. */
export class Person {
  /**
   * An entry goes in before its request starts and is changed in place: `#await` adds `request`
   * and `result`, `reload` sets `isPageGone`.
   */
  readonly typed: Typed[] = []
  /** Texts that this person replaced by an edit. */
  readonly givenUp: string[] = []
  /**
   * An id goes in when the deletion is asked for, and stays here even if that request fails.
   */
  readonly deleted = new Set<string>()
  readonly did: string[] = []

  /** What was typed into answers and rejections, keyed by the id of their request. */
  readonly answers = new Map<string, Typed>()
  readonly chance: Chance
  window: ChatWindow
  /** The composers of every page that this person has had. */
  readonly #composers: ReturnType<typeof openComposers>[] = []
  /** Texts that never left their composer, or went back into their editor. */
  readonly #keptInPlace: Receipt[] = []

  constructor(readonly surroundings: Surroundings) {
    this.chance = surroundings.chance
    this.window = this.#open(this.chance.pick(surroundings.botIds))
  }

  #open(botId: string, windowId?: string) {
    const { network, device } = this.surroundings
    const window = openWindow(network, botId, '', device.openWindow(windowId))
    this.#composers.push(openComposers(window))
    return window
  }

  get receipts() {
    return [...this.#keptInPlace, ...this.#composers.flatMap(({ receipts }) => receipts)]
  }

  get target() {
    return this.window.target
  }

  get turns() {
    return this.window.chat.chatView(this.target).transcript.visibleMessages.value
  }

  act() {
    const { chance } = this
    // Repeats are weights: of the 23 entries 8 send, so a send comes up in about 35% of draws and
    // a reload in about 4%.
    const action = chance.pick([
      ...Array<() => void>(8).fill(() => this.send()),
      ...Array<() => void>(3).fill(() => this.answer()),
      ...Array<() => void>(2).fill(() => this.openChat()),
      ...Array<() => void>(2).fill(() => this.stop()),
      () => this.newChat(),
      () => this.focusOtherTab(),
      () => this.deleteChat(),
      () => this.switchBot(),
      () => this.retry(),
      () => this.edit(),
      () => this.closeTab(),
      () => this.reload(),
    ])
    action()
  }

  #note(what: string) {
    this.did.push(`${new Date().toISOString().slice(14, 23)} ${what}`)
  }

  #text() {
    const { chance } = this
    // The number is taken before the choice, so a fixed prompt uses one up as well. With 7, a
    // third of the texts are like `silence 7`, a sixth are fixed and half are `message 7`.
    const number = this.surroundings.nextNumber()
    if (chance.oneIn(3)) return `${chance.pick(PROMPTS)} ${number}`
    return chance.oneIn(4) ? chance.pick(FIXED_PROMPTS) : `message ${number}`
  }

  /** Does what Enter does: nothing while the composer's button is busy, and during a reply it queues the text. */
  send() {
    const { target } = this
    const { chat } = this.window
    const { loadingMessages } = chat.chatView(target).transcript
    if (loadingMessages.value || chat.isChatViewUnacknowledged(target) || chat.isChatViewStopping(target))
      return
    if (chat.isChatViewStreaming(target)) {
      // The queue's address contains the session id, so a new chat that has none yet can't queue.
      if (target.sessionId) this.queue()
      return
    }
    const text = this.#text()
    const entry: Typed = { text, sessionId: target.sessionId }
    this.typed.push(entry)
    this.#note(`sends "${text}" to ${target.sessionId ?? 'a new chat'}`)
    const composerScope = `${target.botId}:${target.viewId}`
    void this.#await(entry, () => chat.sendMessage(text, undefined, { target, composerScope }))
  }

  /** Queues a text, which is sent after the current reply. */
  queue() {
    const { botId, sessionId } = this.target
    const text = `message ${this.surroundings.nextNumber()}`
    this.#note(`queues "${text}"`)
    const body = { invocation_id: `queued-${text}`, text }
    const address = `/bots/${botId}/sessions/${sessionId}/follow-up-queue`
    // Goes to the network without the chat store, and the text isn't put in `typed`, so nothing
    // waits for its outcome and a failure passes in silence.
    this.window.network.request('POST', address, body).catch(() => {})
  }

  /** `staysInEditor`: a text that is refused at once stays where it was written. */
  async #await(entry: Typed, send: () => Promise<SendMessageResult>, staysInEditor = false) {
    const { requests, page } = this.window
    // The size before the call is the index of the next request to be added: with 3 in the map,
    // the new one is at index 3. This works only if `send` enters its request before its first
    // await; otherwise `entry.request` stays undefined.
    const asked = requests.size
    const sent = send()
    entry.request = [...requests.values()][asked]
    if (!entry.request && staysInEditor)
      this.#keptInPlace.push({ text: entry.text, sessionId: entry.sessionId ?? '', error: '' })
    const result = await sent
    // `page` is the one that sent the text, even if `window` has been replaced since. Once it is
    // unloaded its user hears nothing, so the entry keeps no result.
    if (!page.isLoaded) return
    entry.result = result
    this.#note(`hears of "${entry.text}": ${JSON.stringify(entry.result)}`)
  }

  stop() {
    this.#note('stops')
    this.window.chat.abort(this.target, { awaitOutcome: true })
  }

  newChat() {
    this.#note('opens a new chat')
    this.window.show(null)
  }

  focusOtherTab() {
    this.#note('goes to the other tab')
    this.window.focusOtherTab()
  }

  closeTab() {
    this.#note('closes the tab')
    this.window.closeTab()
  }

  /** Reloads the window, or, half the time, closes it and opens another. */
  reload() {
    const { botId, sessionId } = this.target
    const isSameWindow = this.chance.oneIn(2)
    this.#note(isSameWindow ? 'reloads' : 'closes the window, and opens another')
    const windowId = this.window.page.device.windowId()
    this.window.close()
    for (const entry of this.typed) entry.isPageGone = true
    this.window = this.#open(botId, isSameWindow ? windowId : undefined)
    if (isSameWindow) this.window.show(sessionId)
  }

  deleteChat() {
    const { sessionId } = this.target
    if (!sessionId) return
    this.#note(`deletes ${sessionId}`)
    this.deleted.add(sessionId)
    this.window.chat.removeSession(sessionId).catch(() => {})
  }

  openChat() {
    const sessions = this.window.chat.sessions.value
    if (sessions.length === 0) return
    const { id } = this.chance.pick(sessions)
    this.#note(`opens ${id}`)
    this.window.show(id)
  }

  switchBot(botId = this.chance.pick(this.surroundings.botIds)) {
    this.#note(`goes to bot ${botId}`)
    this.window.chat.selectBot(botId).catch(() => {})
  }

  retry() {
    const turn = this.turns.findLast(({ role }) => role === 'assistant')
    if (!turn?.turnId) return
    // Nothing is typed for a retry, but an entry with an empty text lets a retry that never ends
    // be found.
    const entry: Typed = { text: '', sessionId: this.target.sessionId }
    this.typed.push(entry)
    this.#note(`retries ${turn.turnId}`)
    void this.#await(entry, () =>
      this.window.chat.retryLatestAssistant(turn.turnId!, { target: this.target }),
    )
  }

  edit() {
    const turn = this.turns.findLast((each) => each.role === 'user')
    if (!turn?.turnId) return
    const text = this.#text()
    const entry: Typed = { text, sessionId: this.target.sessionId }
    this.typed.push(entry)
    this.#note(`edits "${turn.text}" to "${text}"`)
    this.givenUp.push(turn.text)
    // Holds on to the window and target of the edit, since `reopenEditor` may be called after
    // `reload` has replaced `this.window`.
    const { window, target } = this
    // Reports whether the editor can take the text back: the page is loaded, and the tab is still
    // open on the same chat. Only then is there a receipt.
    const reopenEditor = () => {
      const shown = window.tabs.value.includes(target.viewId) && window.targetOf(target.viewId)
      const isShown = window.page.isLoaded && shown && shown.sessionId === target.sessionId
      if (isShown) this.#keptInPlace.push({ text, sessionId: target.sessionId ?? '', error: '' })
      return isShown
    }
    const edit = () => window.chat.editLatestUser(turn.turnId!, text, { target, reopenEditor })
    void this.#await(entry, edit, true)
  }

  /** Answers all approvals and questions that wait in the open chat. */
  answer() {
    const { chat } = this.window
    const tools = this.turns.flatMap((turn) =>
      turn.role === 'assistant' ? turn.messages.filter((block) => block.type === 'tool') : [],
    )
    for (const { approval, userInput } of tools as ToolCallBlock[]) {
      if (approval?.status === 'pending') {
        const decision = this.chance.oneIn(2) ? 'approve' : 'reject'
        const reason = decision === 'reject' ? `reason ${this.surroundings.nextNumber()}` : ''
        this.#note(`decides to ${decision}`)
        this.#type(reason, () => chat.respondToolApproval(approval, decision, this.target, undefined, reason))
      }
      if (userInput?.status === 'pending') {
        const answers = (userInput.questions ?? []).map((question) => this.#answerTo(question))
        this.#note(`answers ${JSON.stringify(answers)}`)
        // Answers that chose an option have no text and drop out; `answer 4` and `answer 5` become
        // one text with a blank line between them.
        const text = answers.flatMap((answer) => answer.text ?? []).join('\n\n')
        this.#type(text, () => chat.respondUserInput(userInput, { answers }, this.target))
      }
    }
  }

  /** Follows a text that goes out with a decision. */
  #type(text: string, decide: () => void) {
    // Finds the new request by position, as `#await` does; here its key is kept, because `Story`
    // matches it against the server's `control_id`. A decision that enters no request at once
    // leaves no answer.
    const asked = this.window.requests.size
    decide()
    const controlId = [...this.window.requests.keys()][asked]
    if (controlId) this.answers.set(controlId, { text, sessionId: this.target.sessionId })
  }

  #answerTo({ id, options = [] }: UserInputQuestion) {
    const option = options[0]
    return option
      ? { question_id: id, option_ids: [option.id] }
      : { question_id: id, text: `answer ${this.surroundings.nextNumber()}` }
  }
}

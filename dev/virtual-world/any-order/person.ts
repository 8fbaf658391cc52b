import type { SendMessageResult, ToolCallBlock, UserInputQuestion } from '@/store/chat/types'
import type { Chance } from '../chance'
import type { ChatWindow } from '../window'

/** Something that a person wrote, and what they were told about it. */
export interface Typed {
  text: string
  sessionId: string | null
  result?: SendMessageResult
}

/** The words that choose a reply; a number makes the text unlike all others. */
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

/** Does in one window what people do there, in any order. */
export class Person {
  readonly typed: Typed[] = []
  /** Texts that this person replaced. */
  readonly givenUp: string[] = []
  readonly deleted = new Set<string>()
  readonly did: string[] = []

  constructor(
    readonly window: ChatWindow,
    readonly chance: Chance,
    readonly botIds: readonly string[],
    readonly nextNumber: () => number,
  ) {}

  get target() {
    return this.window.target
  }

  get turns() {
    return this.window.chat.chatView(this.target).transcript.visibleMessages.value
  }

  act() {
    const { chance } = this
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
    ])
    action()
  }

  #note(what: string) {
    this.did.push(`${new Date().toISOString().slice(14, 23)} ${what}`)
  }

  #text() {
    const { chance } = this
    const number = this.nextNumber()
    if (chance.oneIn(3)) return `${chance.pick(PROMPTS)} ${number}`
    return chance.oneIn(4) ? chance.pick(FIXED_PROMPTS) : `message ${number}`
  }

  send() {
    const { target } = this
    const { chat } = this.window
    if (target.sessionId && chat.isChatViewStreaming(target) && this.chance.oneIn(2)) return this.queue()
    const text = this.#text()
    const entry: Typed = { text, sessionId: target.sessionId }
    this.typed.push(entry)
    this.#note(`sends "${text}" to ${target.sessionId ?? 'a new chat'}`)
    const composerScope = `${target.botId}:${target.viewId}`
    void this.#await(entry, this.window.chat.sendMessage(text, undefined, { target, composerScope }))
  }

  /** What is typed during a reply waits for its end. */
  queue() {
    const { botId, sessionId } = this.target
    const text = `message ${this.nextNumber()}`
    this.#note(`queues "${text}"`)
    const body = { invocation_id: `queued-${text}`, text }
    const address = `/bots/${botId}/sessions/${sessionId}/follow-up-queue`
    this.window.network.request('POST', address, body).catch(() => {})
  }

  async #await(entry: Typed, sent: Promise<SendMessageResult>) {
    entry.result = await sent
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

  switchBot(botId = this.chance.pick(this.botIds)) {
    this.#note(`goes to bot ${botId}`)
    this.window.chat.selectBot(botId).catch(() => {})
  }

  retry() {
    const turn = this.turns.findLast(({ role }) => role === 'assistant')
    if (!turn?.turnId) return
    const entry: Typed = { text: '', sessionId: this.target.sessionId }
    this.typed.push(entry)
    this.#note(`retries ${turn.turnId}`)
    void this.#await(entry, this.window.chat.retryLatestAssistant(turn.turnId, { target: this.target }))
  }

  edit() {
    const turn = this.turns.findLast((each) => each.role === 'user')
    if (!turn?.turnId) return
    const text = this.#text()
    const entry: Typed = { text, sessionId: this.target.sessionId }
    this.typed.push(entry)
    this.#note(`edits "${turn.text}" to "${text}"`)
    this.givenUp.push(turn.text)
    void this.#await(entry, this.window.chat.editLatestUser(turn.turnId, text, { target: this.target }))
  }

  /** Decides about whatever waits in the chat that is open. */
  answer() {
    const { chat } = this.window
    const tools = this.turns.flatMap((turn) =>
      turn.role === 'assistant' ? turn.messages.filter((block) => block.type === 'tool') : [],
    )
    for (const { approval, userInput } of tools as ToolCallBlock[]) {
      if (approval?.status === 'pending') {
        const decision = this.chance.oneIn(2) ? 'approve' : 'reject'
        this.#note(`decides to ${decision}`)
        chat.respondToolApproval(approval, decision, this.target)
      }
      if (userInput?.status === 'pending') {
        const answers = (userInput.questions ?? []).map((question) => this.#answerTo(question))
        this.#note('answers questions')
        chat.respondUserInput(userInput, { answers }, this.target)
      }
    }
  }

  #answerTo({ id, options = [] }: UserInputQuestion) {
    const option = options[0]
    return option ? { question_id: id, option_ids: [option.id] } : { question_id: id, text: 'yes' }
  }

  /** Everything that waits to go back into a composer. */
  restoredTexts(): string[] {
    const { chat } = this.window
    const restored = this.typed.flatMap(({ text, result }) => {
      if (result?.isInputRemembered || result?.ok !== false) return []
      // Refused without a word: the composer keeps what it has.
      return result.restoreInput ?? (result.stage === 'startup' ? text : [])
    })
    for (const botId of this.botIds) {
      for (const viewId of ['left', 'right']) {
        for (;;) {
          const target = { botId, sessionId: null, viewId }
          const failure = chat.startupSendFailureFor(target, `${botId}:${viewId}`)
          if (!failure) break
          restored.push(failure.restoreInput)
          chat.clearStartupSendFailure(failure.id)
        }
      }
    }
    return restored
  }
}

/** Checks that every written text is in its chat exactly once, or was returned to its writer. */
import type { SendMessageResult } from '@/store/chat/types'
import type { Receipt } from '../composers'
import type { SentRequest } from '../window'

/** A text that a user wrote, and what the page told them about it. */
export interface Typed {
  text: string
  sessionId: string | null
  /** Missing when the store refused the text at once. */
  request?: SentRequest
  result?: SendMessageResult
  /** The page was reloaded or closed since. */
  isPageGone?: boolean
}

export interface Ledger {
  typed: Typed[]
  /** Answers that were typed into a question's form. */
  answers: Typed[]
  receipts: Receipt[]
  /** The messages that the server has. */
  stored: string[]
  /** The answers that the server took. */
  appliedAnswers: string[]
  /** Texts that were replaced by an edit. */
  givenUp: string[]
  deleted: ReadonlySet<string>
}

const count = (texts: readonly string[], text: string) => texts.filter((each) => each === text).length

/** Only texts that end in a number are unique. */
const isUnique = (text: string) => / \d+$/.test(text)

export function ledgerFaults(ledger: Ledger): string[] {
  const { receipts, deleted } = ledger
  const typed = [...ledger.typed, ...ledger.answers].filter(({ text }) => text)
  const stored = [...ledger.stored, ...ledger.appliedAnswers]
  const returned = receipts.map(({ text }) => text)

  /**
   * Whether the text may be missing: its chat was deleted, or the server had taken it and the page was gone before the
   * result arrived.
   */
  const isExcused = ({ sessionId, request, result, isPageGone }: Typed) =>
    deleted.has(sessionId ?? request?.sessionId ?? '') ||
    (isPageGone && request?.isAccepted && !result?.isInputRemembered)
  const givenUp = [...ledger.givenUp, ...typed.filter(isExcused).map(({ text }) => text)]

  return [...new Set(typed.map(({ text }) => text))].flatMap((text) => {
    const sends = typed.filter((each) => each.text === text)
    const [kept, back] = [count(stored, text), count(returned, text)]
    if (kept > sends.length) return `"${text}" was sent ${sends.length} times and stands there ${kept} times`
    if (back > sends.length) return `"${text}" was sent ${sends.length} times and came back ${back} times`
    if (kept + back + count(givenUp, text) < sends.length) return `"${text}" is lost`

    const receipt = receipts.find((each) => each.text === text)
    if (!receipt || !isUnique(text)) return []
    const { sessionId, request } = sends[0]!
    // With any other error, the user would send the text again.
    if (kept > 0 && receipt.error && receipt.error !== 'chat.sendOutcomeUnknown') {
      return `"${text}" is said to have failed, and stands there`
    }
    const own = [sessionId ?? '', request?.sessionId]
    // A deleted chat is replaced by a new one.
    const isReplaced = !receipt.sessionId && own.some((id) => id && deleted.has(id))
    const isOwnChat = isReplaced || own.includes(receipt.sessionId)
    return isOwnChat ? [] : `"${text}" came back in ${receipt.sessionId || 'a new chat'}`
  })
}

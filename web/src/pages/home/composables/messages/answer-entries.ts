/*
 * Turns a tool call that asked questions into rows of question and answer. Recorded answers give
 * one row each; without them the questions themselves are listed, all with the same note on what
 * became of the request. Both the block's own `userInput` and the tool's result or input are
 * consulted, the former first.
 */
import { structuredToolResult } from '@/store/chat/tool-results'
import { asRecord } from '@/utils/records'
import type { ToolCallBlock, UserInputAnswer } from '@/store/chat/types'
import type { Translate } from '@/utils/translate'
import { pickString } from '../tool-calls/tool-values'

type HasText = (key: string) => boolean

export interface AnswerEntry {
  id: string
  question: string
  answer: string
  unanswered: boolean
}

/** The server may name a catalog text that this version lacks: then its own label shows. */
export function optionLabel(
  option: { id?: string; label?: string; label_key?: string },
  t: Translate,
  te: HasText,
) {
  return option.label_key && te(option.label_key) ? t(option.label_key) : (option.label ?? option.id ?? '')
}

/** The questions that a bot asked, with their answers. */
export function answerEntries(block: ToolCallBlock, t: Translate, te: HasText): AnswerEntry[] {
  const { result, userInput } = block
  const outcome = structuredToolResult(result)
  const reported = Array.isArray(outcome.answers) ? (outcome.answers as UserInputAnswer[]) : []
  // An empty list on the block counts as no answers, so those in the tool result get their chance.
  const answers = userInput?.answers?.length ? userInput.answers : reported
  if (answers.length > 0) {
    return answers.map((answer, index) => ({
      id: `a${index}`,
      question: answer.question ?? '',
      answer: answerText(answer, t, te),
      unanswered: answer.skipped === true,
    }))
  }
  // One status covers the whole request, so each question gets the same note. The block's status
  // wins over the one in the result.
  const note = t(noteKey(userInput?.status ?? outcome.status))
  return questionsOf(block).map((question, index) => ({
    id: `q${index}`,
    question,
    answer: note,
    unanswered: true,
  }))
}

function answerText(
  { selected = [], custom_text, text, skipped }: UserInputAnswer,
  t: Translate,
  te: HasText,
): string {
  // A skipped answer shows only this, even if it also carries selected options or text.
  if (skipped) return t('chat.answers.skipped')
  const labels = selected.map((option) => optionLabel(option, t, te))
  // Options come first, then the free texts, and empty parts leave no stray comma: labels "Red"
  // and "Blue" with the text "matte" give "Red, Blue, matte".
  return [...labels, custom_text, text].filter(Boolean).join(', ')
}

function noteKey(status: unknown): string {
  switch (status) {
    case 'canceled':
      return 'chat.answers.cancelled'
    case 'expired':
      return 'chat.tools.userInputExpired'
    case 'failed':
      return 'chat.tools.userInputFailed'
    // Also reached when there is no status at all, or one not listed above.
    default:
      return 'chat.tools.userInputSubmitted'
  }
}

function questionsOf({ input, userInput }: ToolCallBlock): string[] {
  if (userInput?.questions?.length) return userInput.questions.map(({ text }) => text)
  const { questions, question } = asRecord(input)
  // Entries without a text are dropped. An array wins over a single `question` even when it is
  // empty, and then no rows appear.
  if (Array.isArray(questions))
    return questions.map((each) => pickString(asRecord(each), 'text')).filter(Boolean)
  return typeof question === 'string' ? [question] : []
}

/** What the user has chosen and typed so far in answer to a bot's requests, and the answers that this makes. */
import { shallowReactive } from 'vue'
import type { OutgoingAnswer, UserInputQuestion } from '@/store/chat/types'

export interface QuestionDraft {
  /** In the order in which they were chosen. */
  readonly optionIds: readonly string[]
  /** "Other" is on; a question that stands alone has a field instead. */
  readonly customSelected: boolean
  readonly customText: string
  /** The answer to a question without options. */
  readonly text: string
}

export const EMPTY_DRAFT: QuestionDraft = { optionIds: [], customSelected: false, customText: '', text: '' }

/** The answers that were begun, by request. They are kept here, since a form ends when its pane shows another chat. */
const begun = new Map<string, Map<string, QuestionDraft>>()

/** The drafts for a request's questions. A rejection that is being written is one, too: its option, and the reason. */
export function questionDrafts(requestId: string): Map<string, QuestionDraft> {
  const drafts = begun.get(requestId) ?? shallowReactive(new Map())
  begun.set(requestId, drafts)
  return drafts
}

export const forgetQuestionDrafts = (requestId: string) => void begun.delete(requestId)

/** What was typed so far, by request. */
export const typedAnswers = () =>
  [...begun]
    .map(([requestId, drafts]) => {
      const parts = [...drafts.values()].flatMap(({ text, customText }) => [text, customText])
      return { requestId, text: parts.filter((part) => part.trim()).join('\n\n') }
    })
    .filter(({ text }) => text)

export function chooseOption(question: UserInputQuestion, draft: QuestionDraft, id: string): QuestionDraft {
  const { optionIds } = draft
  const withoutCustom = { ...draft, customSelected: false, customText: '' }
  if (question.kind !== 'multi_select') return { ...withoutCustom, optionIds: [id] }
  if (optionIds.includes(id)) return { ...draft, optionIds: optionIds.filter((each) => each !== id) }
  return { ...(question.custom_exclusive ? withoutCustom : draft), optionIds: [...optionIds, id] }
}

export function chooseCustom(question: UserInputQuestion, draft: QuestionDraft): QuestionDraft {
  if (question.kind !== 'multi_select') return { ...draft, customSelected: true, optionIds: [] }
  if (draft.customSelected) return { ...draft, customSelected: false, customText: '' }
  return { ...draft, customSelected: true, optionIds: question.custom_exclusive ? [] : draft.optionIds }
}

/** `isOnly`: no other question is asked, so that typing answers it in place of a chosen option. */
export function typeAnswer(
  question: UserInputQuestion,
  draft: QuestionDraft,
  text: string,
  isOnly: boolean,
): QuestionDraft {
  if (question.kind === 'text') return { ...draft, text }
  const replacesOptions = question.custom_exclusive || (isOnly && question.kind === 'single_select')
  const optionIds = text.trim() && replacesOptions ? [] : draft.optionIds
  return { ...draft, customText: text, optionIds }
}

/** The answer to one question, or undefined while it is incomplete. */
export function answerOf(
  question: UserInputQuestion,
  draft: QuestionDraft,
  isOnly: boolean,
): OutgoingAnswer | undefined {
  const question_id = question.id
  const unanswered: OutgoingAnswer | undefined =
    question.required === false ? { question_id, skipped: true } : undefined
  if (question.kind === 'text') {
    const text = draft.text.trim()
    return text ? { question_id, text } : unanswered
  }
  const acceptsCustom = isOnly ? question.allow_custom === true : draft.customSelected
  const custom = acceptsCustom ? draft.customText.trim() : ''
  if (!isOnly && draft.customSelected && !custom) return undefined

  const count = draft.optionIds.length + (custom ? 1 : 0)
  if (count === 0) return unanswered
  if (question.kind === 'single_select' && count > 1) return undefined
  if (question.custom_exclusive && custom && draft.optionIds.length > 0) return undefined
  return {
    question_id,
    ...(draft.optionIds.length > 0 && { option_ids: [...draft.optionIds] }),
    ...(custom && { custom_text: custom }),
  }
}

/** The answers to all questions, or undefined while one of them is incomplete. */
export function answersOf(
  questions: readonly UserInputQuestion[],
  drafts: ReadonlyMap<string, QuestionDraft>,
): OutgoingAnswer[] | undefined {
  const answers = questions.flatMap(
    (question) => answerOf(question, drafts.get(question.id) ?? EMPTY_DRAFT, questions.length === 1) ?? [],
  )
  return answers.length > 0 && answers.length === questions.length ? answers : undefined
}

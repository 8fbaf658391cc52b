import { describe, expect, it } from 'vitest'
import type { UserInputQuestion } from '@/store/chat/types'
import {
  answerOf,
  answersOf,
  chooseCustom,
  chooseOption,
  EMPTY_DRAFT,
  type QuestionDraft,
  typeAnswer,
} from './question-drafts'

type Step = { option: string } | { other: true } | { type: string }

const question = (fields: Partial<UserInputQuestion> = {}): UserInputQuestion => ({
  id: 'q',
  text: 'Which?',
  kind: 'single_select',
  options: [{ id: 'a' }, { id: 'b' }],
  ...fields,
})

function answerAfter(asked: UserInputQuestion, steps: Step[], isOnly: boolean) {
  const draft = steps.reduce<QuestionDraft>((before, step) => {
    if ('option' in step) return chooseOption(asked, before, step.option)
    if ('other' in step) return chooseCustom(asked, before)
    return typeAnswer(asked, before, step.type, isOnly)
  }, EMPTY_DRAFT)
  return answerOf(asked, draft, isOnly)
}

describe('a question that is asked alone', () => {
  const text = question({ kind: 'text' })
  const open = question({ allow_custom: true })
  it.each<[string, UserInputQuestion, Step[], object | undefined]>([
    ['needs a text', text, [{ type: '  ' }], undefined],
    ['takes a text without its blanks', text, [{ type: ' Harbour ' }], { text: 'Harbour' }],
    ['may be left out', question({ kind: 'text', required: false }), [], { skipped: true }],
    ['takes the option chosen last', open, [{ option: 'a' }, { option: 'b' }], { option_ids: ['b'] }],
    ['takes what is typed instead', open, [{ option: 'a' }, { type: 'c' }], { custom_text: 'c' }],
    ['takes an option instead of the text', open, [{ type: 'c' }, { option: 'a' }], { option_ids: ['a'] }],
    ['needs one of both', open, [{ option: 'a' }, { type: 'c' }, { type: '' }], undefined],
    ['takes no text that was not asked for', question(), [{ type: 'c' }], undefined],
  ])('%s', (_, asked, steps, answer) => {
    expect(answerAfter(asked, steps, true)).toEqual(answer && { question_id: 'q', ...answer })
  })
})

describe('one of several questions', () => {
  const many = question({ kind: 'multi_select', allow_custom: true })
  const exclusive = question({ kind: 'multi_select', allow_custom: true, custom_exclusive: true })
  it.each<[string, UserInputQuestion, Step[], object | undefined]>([
    ['keeps the order of choosing', many, [{ option: 'b' }, { option: 'a' }], { option_ids: ['b', 'a'] }],
    [
      'lets go of an option',
      many,
      [{ option: 'b' }, { option: 'a' }, { option: 'b' }],
      { option_ids: ['a'] },
    ],
    [
      'adds another answer',
      many,
      [{ option: 'a' }, { other: true }, { type: 'c' }],
      { option_ids: ['a'], custom_text: 'c' },
    ],
    [
      'needs the other answer once it is announced',
      { ...many, required: false },
      [{ option: 'a' }, { other: true }],
      undefined,
    ],
    [
      'has another answer alone',
      exclusive,
      [{ option: 'a' }, { other: true }, { type: 'c' }],
      { custom_text: 'c' },
    ],
    [
      'has options alone',
      exclusive,
      [{ other: true }, { type: 'c' }, { option: 'a' }],
      { option_ids: ['a'] },
    ],
  ])('%s', (_, asked, steps, answer) => {
    expect(answerAfter(asked, steps, false)).toEqual(answer && { question_id: 'q', ...answer })
  })
})

it('is complete when every question is answered, and never without questions', () => {
  const questions = [question(), question({ id: 'second', required: false })]
  expect(answersOf(questions, new Map())).toBeUndefined()
  const drafts = new Map([['q', { ...EMPTY_DRAFT, optionIds: ['a'] }]])
  expect(answersOf(questions, drafts)).toEqual([
    { question_id: 'q', option_ids: ['a'] },
    { question_id: 'second', skipped: true },
  ])
  expect(answersOf([], drafts)).toBeUndefined()
})

/*
 * Pins down which client types the lists and checks let through, so a new row that lands in the
 * wrong list shows up here.
 */
import { expect, it } from 'vitest'
import {
  importsModelsOnCreate,
  MANUAL_LLM_CLIENT_TYPE_LIST,
  suggestedModelCompatibilities,
} from './client-types'

it('offers for typing in only language models that take a key', () => {
  expect(MANUAL_LLM_CLIENT_TYPE_LIST.map(({ value }) => value)).toEqual([
    'opencode-go',
    'openai-responses',
    'openai-completions',
    'anthropic-messages',
    'google-generative-ai',
  ])
})

// The number 42 stands for any unknown value: it counts as not signing in, and gets no
// suggestions.
it.each([
  ['anthropic-messages', true, ['tool-call', 'reasoning']],
  ['openai-codex', false, []],
  [42, true, []],
])('knows how %s imports its models', (clientType, atOnce, compatibilities) => {
  expect([importsModelsOnCreate(clientType), suggestedModelCompatibilities(clientType)]).toEqual([
    atOnce,
    compatibilities,
  ])
})

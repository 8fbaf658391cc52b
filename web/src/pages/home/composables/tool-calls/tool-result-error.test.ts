/*
 * Checks when a tool result counts as a failure and which text explains it. Only a flag that is
 * exactly `true` counts, on the result or on its structured content.
 */
import { expect, it } from 'vitest'
import { toolCall } from '../../components/chat-view.fixtures'
import { hasToolResultError, toolResultErrorText } from './tool-result-error'

it.each([
  [{ isError: true }, true],
  [{ structuredContent: { isError: true } }, true],
  [{ isError: 'true' }, false],
  [[{ isError: true }], false],
  ['isError', false],
  [null, false],
])('knows whether %o is a failure', (result, isFailure) => {
  expect(hasToolResultError(toolCall('read', { result }))).toBe(isFailure)
  // The same results are no failure while the call is still running.
  expect(hasToolResultError(toolCall('read', { result, done: false }))).toBe(false)
})

it('says everything that explains a failure, once', () => {
  const part = (text: string) => ({ type: 'text', text })
  const result = {
    isError: true,
    content: [part('No such file'), part('  '), { type: 'image', text: 'no' }],
    structuredContent: { content: 'No such file', code: 'ENOENT' },
    took: 3,
  }
  // The repeated message appears once, and blank or non-text parts are left out. Fields outside
  // the envelope follow as JSON, the structured ones first.
  expect(toolResultErrorText(result)).toBe('No such file\n{"code":"ENOENT"}\n{"took":3}')
  expect(toolResultErrorText({ isError: true })).toBe('')
})

/*
 * Pins how values are read out of loosely typed records: which field wins, what counts as empty,
 * and where the task id of a tool call is looked for.
 */
import { expect, it } from 'vitest'
import { tool } from './chat.fixtures'
import { taskIdFromToolBlock } from './tool-results'
import { pickRawString, pickString, stringRecord } from '@/utils/records'
import type { ToolCallBlock } from './types'

it('picks the first text that says something', () => {
  const record = { a: 1, b: ' ', c: ' text ' }
  expect(pickString(record, 'a', 'b', 'c')).toBe('text')
  // Both variants skip the number in `a`. The blank in `b` counts only here, because the raw
  // variant tests the text untrimmed.
  expect(pickRawString(record, 'a', 'b', 'c')).toBe(' ')
  expect(pickString(record, 'a')).toBe('')
})

it('keeps the texts of a record', () => {
  expect(stringRecord({ a: 'x', b: 1 })).toEqual({ a: 'x' })
  expect(stringRecord({ b: 1 })).toBeUndefined()
  expect(stringRecord(null)).toBeUndefined()
})

// The rows run from the strongest source to the weakest. An empty wrapped record, or one without
// an id, must not hide the id in the record around it.
it.each<[string, Partial<ToolCallBlock>, string]>([
  ['its own task', { backgroundTask: { taskId: 'own', status: 'running', stalled: false } }, 'own'],
  ['the wrapped result', { output: { task_id: 'outer', structuredContent: { taskId: 'inner' } } }, 'inner'],
  ['the result', { result: { structured_content: {}, task_id: 'outer' } }, 'outer'],
  [
    'the result around a wrapped one without it',
    { output: { taskId: 'outer', structuredContent: { a: 1 } } },
    'outer',
  ],
  ['nothing', { output: 'done' }, ''],
])('finds the background task of a tool call in %s', (_, fields, expected) => {
  expect(taskIdFromToolBlock(tool(1, fields))).toBe(expected)
})

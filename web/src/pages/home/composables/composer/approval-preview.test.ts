// @vitest-environment node
import { expect, it } from 'vitest'
import type { ToolCallBlock } from '@/store/chat/types'
import { approvalPreview } from './approval-preview'

/**
 * The general view comes back as an object whose view is undefined. toEqual ignores undefined
 * keys, so an empty object matches it.
 */
const GENERAL = {}

// Each row gives a tool, its input and the expected detail. Undefined means that there is nothing
// more to draw: the input is only the path already shown, or a command shown as code. Empty
// content counts as absent.
it.each([
  ['transfer_money', { recipient: 'Harbour of Lindau', amount: 1840.5 }, GENERAL],
  ['delete_everything', { path: '/data' }, GENERAL],
  ['spawn_agent', { task: 'Clean up' }, GENERAL],
  ['send', { target: '#masters', text: 'Hello' }, { view: 'tool-call-detail-send' }],
  ['send', { target: '#masters', message: 'Hello' }, GENERAL],
  ['write', { path: '/data/a.md', content: 'Hello' }, { view: 'tool-call-detail-write' }],
  ['write', { path: '/data/a.md', content: '' }, undefined],
  ['write', { changes: [{ path: '/data/a.md', kind: 'add' }] }, GENERAL],
  ['read', { path: '/data/a.md' }, undefined],
  ['exec', { command: 'rm -r /data' }, undefined],
])('shows what is allowed: %s %j', (toolName, input, detail) => {
  const block = { type: 'tool', toolName, input } as unknown as ToolCallBlock
  const item = { id: '', approval: {}, toolCallId: '', toolName, input, block }
  expect(
    approvalPreview(
      item as never,
      (key) => key,
      () => false,
    ).detail,
  ).toEqual(detail)
})

/*
 * Mounts a tool-call group, a single call row or a thinking block in a chat and checks the text,
 * attributes and elements that come out. Blocks are made by fixtures, and the helpers below turn
 * short tool names into lists of them. What a reader opened or closed is kept outside the
 * components and found again by `messageId`. Tests that open rows or groups therefore need ids of
 * their own, while tests of remembering mount twice with the same id.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import { openInFileManagerKey } from '@/lib/workbench-actions'
import { reasoning } from '@/store/chat/chat.fixtures'
import type { ToolCallBlock } from '@/store/chat/types'
import type { ProcessBlock } from '../../composables/messages/message-render-nodes'
import { connectorAliasOf, connectorLookupKey } from '../../composables/tool-calls/useConnectorLogos'
import { mountInChat, toolCall } from '../chat-view.fixtures'
import ThinkingBlock from './thinking-block.vue'
import ToolCallGroup from './tool-call-group.vue'
import ToolCallInline from './tool-call-inline.vue'

// The shimmer test leaves fake timers installed, and most components stay mounted when a test
// ends. Emptying the body takes away their elements but does not unmount them.
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

/** The parts of a line stand apart by their layout, not by spaces. */
const unspaced = (text: string) => text.replace(/\s+/g, '')

/**
 * Gives each row without an explicit `messageId` a new one, such as `turn 1` and then `turn 2`, so
 * that no row starts open because an earlier one was opened.
 */
let turns = 0
const row = (block: ToolCallBlock, { messageId = `turn ${++turns}`, ...props } = {}, provide = {}) =>
  mountInChat(ToolCallInline, { props: { block, messageId, ...props }, provide })

/**
 * The position in the list becomes the block's id, which keeps ids distinct within one group:
 * `calls('read', 'edit')` gives 0 and 1. Fields of an object are spread last and win over it.
 */
const calls = (...names: (string | Partial<ToolCallBlock>)[]): ProcessBlock[] =>
  names.map((each, id) =>
    each === 'thought'
      ? reasoning(id)
      : typeof each === 'string'
        ? toolCall(each, { id })
        : toolCall(each.toolName ?? '', { id, ...each }),
  )
/**
 * Replaces one line by one line, so an edit that went through counts as +1 -1.
 */
const decided = (toolName: string, status: string) => ({
  toolName,
  input: { path: 'a.ts', old_text: 'a', new_text: 'b' },
  approval: { approval_id: '1', status },
})
const visit = (url: string) => ({ toolName: 'browser_action', input: { action: 'navigate', url } })

it.each<[items: ProcessBlock[], active: boolean, summary: string]>([
  [calls('thought', 'thought'), true, 'Thinking through the request'],
  [calls('thought', 'thought'), false, 'Thought'],
  [calls('thought', { toolName: 'read', input: { path: '/a/b.ts' } }), false, 'Read b.ts'],
  [calls('read', 'edit', 'read'), false, 'Explored 3 file operations'],
  [calls('read', 'edit'), false, 'Explored 2 file operations'],
  [calls('exec', 'mcp_manage', 'mcp_manage', 'exec', 'mcp_manage'), false, 'Worked 2 commands, 3 steps'],
  [calls('exec', 'mcp_manage'), true, 'Running 1 command, 1 step'],
  [calls('tool_describe', 'read'), false, 'Explored 1 file operation'],
  [calls('tool_describe', 'get_generative_ui_guide'), false, 'Worked 2 steps'],
  [calls(visit('https://www.a.org/x'), visit('https://a.org/y'), 'browser_observe'), false, 'Browsed a.org'],
  [calls(visit('https://a.org'), visit('b.org/x')), false, 'Browsed 2 sites'],
  [calls('browser_observe', 'computer_action'), false, 'Browsed 2 steps'],
  [calls('exec', decided('send', 'rejected')), false, 'Ran 1 command'],
  [calls(decided('edit', 'rejected'), decided('edit', 'expired')), false, 'Edit a.ts Declined'],
  [calls('thought', decided('edit', 'rejected')), false, 'Edit a.ts Declined'],
  [calls(decided('edit', 'approved'), 'edit'), false, 'Edited 2 file operations +1 -1'],
])('sums up %#', (items, active, summary) => {
  const group = mountInChat(ToolCallGroup, { props: { items, active, messageId: '' } })
  expect(unspaced(group.get('button').text())).toBe(unspaced(summary))
})

it('shows the current step until the group is opened, and what was changed once it is done', async () => {
  // One line becomes two, hence +2 -1 after the end.
  const edit = { toolName: 'edit', input: { path: 'a.ts', old_text: 'a', new_text: 'b\nc' } }
  const items = calls('read', edit)
  const group = mountInChat(ToolCallGroup, { props: { items, active: true, messageId: 'opened' } })
  // The last item is the current step. Its line counts are held back while the group is active.
  expect(group.get('p').text()).toBe('Edit a.ts')
  expect(group.text()).not.toContain('+2')
  await group.get('button').trigger('click')
  // The group's own toggle is a real `button` element without a role attribute, so this selector
  // finds just the two rows inside.
  expect(group.findAll('[role=button]')).toHaveLength(2)

  await group.setProps({ active: false })
  expect(group.get('button').text()).toContain('+2-1')
  // A second group with the same id starts open although nobody clicked it, so the state cannot
  // live in the first component.
  const again = mountInChat(ToolCallGroup, { props: { items, messageId: 'opened' } })
  expect(again.get('button').attributes('aria-expanded')).toBe('true')
})

it.each([
  ['thought', true],
  ['exec', true],
  ['exec', false],
])('keeps an only step in sight when another joins it (%s, opened: %s)', async (step, isOpened) => {
  const items = calls(step, 'read')
  // The id differs for each case, or the opened `exec` case would leak into the unopened one.
  const props = { items: items.slice(0, 1), active: true, messageId: `grows ${step} ${isOpened}` }
  const group = mountInChat(ToolCallGroup, { props })
  // A thought is toggled by a `button` element and a call by an element with that role, so the
  // selector has to cover both.
  const line = group.get('button, [role=button]')
  if (isOpened) await line.trigger('click')
  await group.setProps({ items })
  expect(group.get('button').attributes('aria-expanded')).toBe(String(isOpened))
  // Compares the element itself and not its text: an opened line must stay the same node when the
  // group forms around it, and a replacement would fail here. An unopened line disappears into the
  // closed group.
  expect(line.element.isConnected).toBe(isOpened)
})

it('opens a row by pointer and keyboard, and remembers it', async () => {
  const block = toolCall('exec', {
    input: { command: 'ls' },
    result: { structuredContent: { stdout: 'a.ts' } },
  })
  const first = row(block, { messageId: 'remembered' })
  const line = first.get('[role=button]')
  // Enter together with Ctrl is left alone and must not open the row.
  await line.trigger('keydown', { key: 'Enter', ctrlKey: true })
  expect(line.attributes('aria-expanded')).toBe('false')
  await line.trigger('keydown', { key: 'Enter' })
  expect(first.text()).toContain('$ lsa.ts')
  // Enter has opened the row, the space bar closes it and the click opens it again, so it is open
  // when it is unmounted.
  await line.trigger('keydown', { key: ' ' })
  await line.trigger('click')
  first.unmount()
  expect(row(block, { messageId: 'remembered' }).text()).toContain('$ lsa.ts')
  // The same block under a fresh id starts closed, which shows that the memory belongs to the
  // message and not to the block alone.
  expect(row(block).text()).not.toContain('a.ts')
})

// A row can be opened only when there is something behind it. A write with just a path has no
// content to show, whereas a truncated one can at least tell its size and a failed one its error.
it.each<[what: string, block: ToolCallBlock, opens: boolean]>([
  ['a call whose arguments are arriving', toolCall('exec', { input: undefined, done: false }), false],
  ['a written file that nobody sent', toolCall('write', { input: { path: 'a' } }), false],
  ['one of which only the size is known', toolCall('write', { input: { content_truncated: true } }), true],
  ['one that could not be written', toolCall('write', { result: { isError: true } }), true],
  ['an unknown tool', toolCall('crm__find'), true],
])('knows whether there is something to see of %s', (_, block, opens) => {
  expect(row(block).find('[role=button]').exists()).toBe(opens)
})

it('explains a failure in place of the usual view', async () => {
  // The call has a diff as well, yet the failure wins: the arguments and the error text are shown.
  const failed = row(toolCall('edit', { input: { path: 'a.ts' }, result: { isError: true }, diff: '@@' }))
  await failed.get('[role=button]').trigger('click')
  expect(unspaced(failed.text())).toContain(unspaced('path: a.ts Tool execution failed.'))
})

it('shows huge and odd records whole', async () => {
  // Null and the empty string are dropped, while zero is a value and stays. The expected text
  // therefore runs from `text` straight to `zero:0`.
  const input = { text: 'x'.repeat(1e6), nothing: null, empty: '', zero: 0, list: [1] }
  const huge = row(toolCall('crm__find', { input, result: [{ type: 'text', text: 'found' }] }))
  await huge.get('[role=button]').trigger('click')
  expect(unspaced(huge.text()).endsWith(`text:${input.text}zero:0list:[1]found`)).toBe(true)
  const empty = row(toolCall('crm__find', { input: undefined }))
  await empty.get('[role=button]').trigger('click')
  expect(empty.text()).toContain('No data')
})

it('opens files of the bot, but not the same path on another computer', async () => {
  const open = vi.fn()
  const provide = { [openInFileManagerKey as symbol]: open }
  const list = (kind?: string) =>
    toolCall('list', {
      input: { path: '/data' },
      ...(kind && { execution_location: { kind, name: 'laptop' } }),
    })
  const own = row(list(), {}, provide)
  await own.get('button').trigger('click')
  expect(open.mock.calls).toEqual([['/data', true]])
  // The path is a button inside a row that is itself clickable, so its click must not toggle the
  // row too.
  expect(own.get('[role=button]').attributes('aria-expanded')).toBe('false')
  // A `native` location counts as the bot's own computer just as a missing one does. With
  // `remote`, `/data` would name a different folder, so it is no button.
  expect(row(list('native'), {}, provide).find('button').exists()).toBe(true)
  expect(row(list('remote'), {}, provide).find('button').exists()).toBe(false)
  // Without a provided opener there is nothing a click could do.
  expect(row(list()).find('button').exists()).toBe(false)
})

it('shows a patch file by file, open until somebody closes one', async () => {
  // One file's part of a unified diff. Two different names make it a rename.
  const section = (from: string, to = from) => `--- a/x/${from}\n+++ b/x/${to}\n@@ -1 +1 @@\n-a\n+b\n`
  const files = ['a.ts', 'old.ts', 'gone.ts'].map((name) => ({ path: `/x/${name}`, operation: 'update' }))
  // The deleted file has no section in the diff, so it gets no toggle: three files, but two states
  // below.
  files[2]!.operation = 'delete'
  const patch = toolCall('apply_patch', {
    result: { files },
    diff: section('a.ts') + section('old.ts', 'new.ts'),
  })
  const open = vi.fn()
  const show = () => row(patch, { messageId: 'patch' }, { [openInFileManagerKey as symbol]: open })
  const states = (rows: ReturnType<typeof show>) =>
    rows.findAll('[role=button]').map((line) => line.attributes('aria-expanded'))

  const rows = show()
  expect(states(rows)).toEqual(['true', 'true'])
  expect(rows.text()).toContain('old.ts → new.ts')
  expect(rows.get('.line-through').text()).toBe('gone.ts')
  await rows.findAll('[role=button]')[1]!.trigger('click')
  expect(states(rows)).toEqual(['true', 'false'])
  await rows.findAll('button')[1]!.trigger('click')
  // The result lists `/x/old.ts`, but after the rename the file can be opened only under its new
  // name, which comes from the diff.
  expect(open.mock.calls[0]?.[0]).toBe('/x/new.ts')
  rows.unmount()
  expect(states(show())).toEqual(['true', 'false'])
})

it('shimmers only while a call takes its time', async () => {
  // Has to come before the row is mounted, or the row's delay would run on the real clock.
  vi.useFakeTimers()
  const block = toolCall('exec', { input: { command: 'ls' }, done: false, running: true })
  const running = row(block)
  const shimmers = () => running.find('.tool-shimmer-text').exists()
  // Nothing shimmers at 240 ms and something does at 260, so the delay ends between the two. Quick
  // calls never flicker.
  vi.advanceTimersByTime(240)
  await nextTick()
  expect(shimmers()).toBe(false)
  vi.advanceTimersByTime(20)
  await nextTick()
  expect(shimmers()).toBe(true)
  // `running` is still true in this block; `done` alone ends the shimmer.
  await running.setProps({ block: { ...block, done: true } })
  expect(shimmers()).toBe(false)
})

// Seconds are cut and not rounded, so 12.9 gives 12s. A pending approval takes the place of the
// running time, and an approval with an empty id is ignored. The status of an answer is compared
// without regard to case and outer spaces, and an unknown one is shown as it came.
it.each<[fields: Partial<ToolCallBlock>, mark: string]>([
  [{ elapsed_time_seconds: 12.9, running: true }, 'Running · 12s'],
  [
    { elapsed_time_seconds: 12, running: true, approval: { approval_id: '1', status: 'pending' } },
    'Awaiting approval',
  ],
  [{ approval: { approval_id: '1', status: 'rejected' } }, 'Declined'],
  [{ approval: { approval_id: '1', status: 'approved' } }, ''],
  [{ approval: { approval_id: '', status: 'rejected' } }, ''],
  [{ userInput: { user_input_id: '1', status: 'Submitted ' } }, 'answered'],
  [{ userInput: { user_input_id: '1', status: 'odd' } }, 'odd'],
])('marks a call with %o', (fields, mark) => {
  expect(row(toolCall('list_models', fields)).text()).toBe(`List models${mark}`)
})

it('shows whose tool it is', () => {
  const sea = { alias: 'sea', name: 'Sea charts', iconUrl: 'data:image/png;base64,AA' }
  const lookup = (name: string) => (connectorAliasOf(name) === 'sea' ? sea : undefined)
  const provide = { [connectorLookupKey as symbol]: shallowRef(lookup) }
  const items = calls('sea__find', 'sea__list', '__odd', 'read')
  const group = mountInChat(ToolCallGroup, { props: { items, messageId: '' }, provide })
  // Two calls of the same connector share one logo, and the other two names add none.
  expect(group.findAll('[title="Sea charts"]')).toHaveLength(1)
})

// 2500 ms rounds to 3s. Below one second, for a negative duration or without timing the wording
// stays vague, and while streaming the timing is not used.
it.each([
  [{ reasoning_timing: { duration_ms: 2500 } }, false, 'Thought for 3s'],
  [{ reasoning_timing: { duration_ms: 999 } }, false, 'Thought for a couple of seconds'],
  [{ reasoning_timing: { duration_ms: -5 } }, false, 'Thought for a couple of seconds'],
  [{ reasoning_timing: { duration_ms: 2500 } }, true, 'Thinking through the request'],
  [{ content: ' ' }, false, 'Thought for a couple of seconds'],
])('words a thought: %o', async (fields, streaming, label) => {
  const block = { ...reasoning(1, 'Hm.'), ...fields }
  const thought = mountInChat(ThinkingBlock, { props: { block, streaming, messageId: '' } })
  expect(thought.text()).toBe(label)
  const canOpen = thought.find('button').exists()
  // A thought of blanks has nothing to open, so it gets no button.
  expect(canOpen).toBe(block.content.trim() !== '')
  if (canOpen) await thought.get('button').trigger('click')
  expect(thought.text()).toBe(canOpen ? `${label}Hm.` : label)
})

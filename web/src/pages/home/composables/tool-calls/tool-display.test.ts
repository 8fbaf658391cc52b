import { beforeAll, expect, it } from 'vitest'
import { loadLocaleMessages } from '@/i18n/catalogs'
import en from '@/i18n/locales/en/chat.json'
import type { ToolCallBlock } from '@/store/chat/types'
import { toolCall, translate } from '../../components/chat-view.fixtures'
import { getToolDisplay, getToolTitle } from './tool-display'
import { toolEntries } from './tool-entries'

beforeAll(() => loadLocaleMessages('en'))

const label = (block: ToolCallBlock) => getToolTitle(block, translate).label

it.each<[tool: string, input: Record<string, unknown>, label: string]>([
  ['read', { path: '/data/a/Photo.PNG', n_lines: 20 }, 'View image Photo.PNG'],
  ['read', { path: '/data/plan.pdf' }, 'Read document plan.pdf'],
  ['read', { path: '/data/a.ts', line_offset: 1 }, 'Read a.ts'],
  ['read', { path: '/data/a.ts', n_lines: 20 }, 'Read lines 1–20 a.ts'],
  ['read', { path: '/data/a.ts', lineOffset: 5 }, 'Read from line 5 a.ts'],
  ['list', { path: '/data/a/' }, 'List files in /data/a/'],
  ['exec', { command: 'npm test\nnpm run build' }, 'Run npm test …'],
  ['exec', { command: 'npm test', description: ' Run the tests ' }, 'Run the tests'],
  ['exec', { command: 'serve', run_in_background: true }, 'Run in background serve'],
  ['wait', { duration: 30 }, 'Wait 30s'],
  ['wait', {}, 'Wait'],
  ['web_search', { query: 'tides' }, 'Search the web "tides"'],
  ['web_search', {}, 'Search the web'],
  ['web_fetch', { url: 'https://example.org/a', format: 'Markdown' }, 'Fetch as MARKDOWN example.org'],
  ['web_fetch', { url: 'no address', format: 'auto' }, 'Fetch no address'],
  ['search_messages', { role: 'user', keyword: 'lock' }, 'Search user messages "lock"'],
  ['get_messages', { messageId: 'm1' }, 'Resolve message m1'],
  ['send', { message: { text: 'Hello' }, attachments: [{}] }, 'Send with attachments Hello'],
  ['send', { text: 'Hello', target: 'Tomás', reply_to: '1' }, 'Reply Tomás'],
  ['speak', { text: 'a'.repeat(61) }, `Speak ${'a'.repeat(60)}…`],
  ['speak', { text: 'a'.repeat(60) }, `Speak ${'a'.repeat(60)}`],
  ['mcp_manage', { action: 'create', name: 'Sea', connection_id: '1' }, 'Create MCP connection Sea'],
  ['mcp_manage', { action: 'constructor', connection_id: '1' }, 'Manage MCP connection 1'],
  ['app_search', { category: 'maps' }, 'Search Apps maps'],
  ['app_manage', { action: 'list', refresh: true }, 'Refresh App status'],
  ['app_manage', { action: 'authorize', installation_id: '7' }, 'Authorize App connector 7'],
  ['update_schedule', { enabled: false, id: '9' }, 'Disable schedule 9'],
  ['spawn_agent', { fork: true, runInBackground: true, task: 'Look' }, 'Fork agent in background Look'],
  ['tool_describe', { names: ['a', 2, 'b'], query: 'c' }, 'Load tools a, b · "c"'],
  ['browser_action', { action: ' DblClick ', selector: '#buy' }, 'Double click #buy'],
  ['browser_action', { action: 'click', button: 'right' }, 'Click'],
  ['browser_action', { action: 'zoom' }, 'Browser zoom'],
  ['browser_action', { action: 'press', key: 'Enter', ref: 'e1' }, 'Press key Enter'],
  ['computer_action', { action: 'click', button: 'Right', x: 3, y: 0 }, 'Right click 3, 0'],
  ['computer_action', { action: 'scroll', direction: 'Down' }, 'Scroll down'],
  ['computer_action', { action: 'press', key: 'F5' }, 'Desktop press F5'],
  ['crm__find', {}, 'Tool crm__find'],
  ['constructor', {}, 'Tool constructor'],
])('calls %s with %o "%s"', (tool, input, expected) => {
  expect(label(toolCall(tool, { input }))).toBe(expected)
})

it('has words for every tool that it knows', () => {
  const untranslated = Object.keys(toolEntries).filter((tool) => {
    const { action } = getToolTitle(toolCall(tool), translate)
    return action.startsWith('chat.tools.')
  })
  expect(untranslated).toEqual([])
  expect(Object.keys(toolEntries)).toHaveLength(52)
  // Each text of an action belongs to a known action of its tool.
  for (const [namespace, tool, field] of [
    ['browserAction', 'browser_action', 'action'],
    ['browserObserve', 'browser_observe', 'observe'],
    ['computerAction', 'computer_action', 'action'],
    ['computerObserve', 'computer_observe', 'observe'],
    ['remoteSession', 'browser_remote_session', 'action'],
  ] as const) {
    for (const [action, text] of Object.entries(en.tools[namespace])) {
      expect(label(toolCall(tool, { input: { [field]: action } }))).toBe(text)
    }
  }
})

it('says what a call prepares while its arguments arrive', () => {
  const arriving = { input: undefined, done: false }
  expect(label(toolCall('write', arriving))).toBe('Writing file')
  expect(label(toolCall('exec', arriving))).toBe('Preparing the next step')
  expect(label(toolCall('crm__find', arriving))).toBe('Preparing the next step crm__find')
})

it('leaves an open question to the form that asks it', () => {
  const questions = [{ id: 'q', text: 'When?', kind: 'single_select' as const }]
  const asked = (status: string) =>
    label(toolCall('ask_user', { userInput: { user_input_id: '1', status, questions } }))
  expect(asked('pending')).toBe('Ask user to choose')
  expect(asked('submitted')).toBe('Ask user to choose When?')
  expect(label(toolCall('ask_user', { input: { questions: [{ text: 'Who?' }] } }))).toBe('Ask user Who?')
})

it('tells a command that outlived its turn', () => {
  const result = { structuredContent: { status: 'running_in_background' } }
  expect(getToolDisplay(toolCall('exec', { result })).actionKey).toBe('exec_left_running')
})

it('counts the lines of what was written', () => {
  const counts = (block: ToolCallBlock) => {
    const { target, diffAdd, diffRemove, defaultOpen } = getToolDisplay(block)
    return { target, diffAdd, diffRemove, defaultOpen }
  }
  expect(counts(toolCall('write', { input: { path: '/a.md', content: 'one\ntwo\n' } }))).toEqual({
    target: 'a.md',
    diffAdd: 2,
  })
  const changes = [
    { path: '/a.ts', kind: 'add', diff: '-one\n-two\n' },
    { path: '/b.ts', kind: { type: 'update' }, diff: '@@\n-old\n+new\n+more\n' },
  ]
  expect(counts(toolCall('write', { input: { changes } }))).toEqual({
    target: '2 files',
    diffAdd: 4,
    diffRemove: 1,
    defaultOpen: true,
  })
  const diff = '--- a/a.ts\n+++ b/a.ts\n@@ -1 +1 @@\n--- gone\n+new\n'
  expect(counts(toolCall('edit', { input: { path: 'a.ts' }, diff }))).toEqual({
    target: 'a.ts',
    diffAdd: 1,
    diffRemove: 1,
  })
})

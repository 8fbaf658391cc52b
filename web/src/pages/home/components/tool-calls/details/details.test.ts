import { expect, it, vi } from 'vitest'
import type { BackgroundTask, ToolCallBlock } from '@/store/chat/types'
import { getToolDisplay } from '../../../composables/tool-calls/tool-display'
import { mountInChat, toolCall } from '../../chat-view.fixtures'
import { toolDetailView } from '../tool-details'

const { chat, open } = vi.hoisted(() => ({ chat: { currentBotId: '' }, open: vi.fn() }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => chat }))
vi.mock('@/store/workspace-tabs', () => ({ useWorkspaceTabsStore: () => ({ openSubagentSession: open }) }))

type Fields = Partial<ToolCallBlock>

function view(tool: string, fields: Fields) {
  const block = toolCall(tool, fields)
  return mountInChat(toolDetailView(getToolDisplay(block).detail), { props: { block } })
}
const structured = (structuredContent: object): Fields => ({ result: { structuredContent } })
const parts = (...texts: string[]) => texts.map((text) => ({ type: 'text', text }))
const task = (status: string): BackgroundTask => ({ taskId: '', status, stalled: false })

it.each<[string, string, Fields, string]>([
  ['exec', 'a good end', structured({ exit_code: 0, stdout: 'fine' }), 'fine'],
  ['exec', 'a bad end', structured({ exit_code: 2 }), 'exit 2No output'],
  ['exec', 'no end yet', { ...structured({ exit_code: 2 }), done: false }, 'No output'],
  ['exec', 'output once', { ...structured({ stdout: 'a\nb\n' }), progress: ['a', 'b'] }, 'a\nb'],
  ['exec', 'a bare list of parts', { result: parts('a', '', 'b') }, 'a\nb'],
  ['exec', 'a stalled task', { backgroundTask: task('stalled') }, 'Waiting for output'],
  ['exec', 'a finished task', { backgroundTask: task('completed') }, 'No output'],
  [
    'exec',
    'an unknown process',
    structured({ status: 'running_in_background' }),
    'Still running in the background when this turn ended',
  ],
  ['read', 'an empty text', { result: { content: '', structuredContent: { output: 'x' } } }, 'No output'],
  ['read', 'no text at all', { result: { content: [] } }, '{\n  "content": []\n}'],
  [
    'apply_patch',
    'a patch that waits',
    { input: { patch: '*** Add File: a.ts' } },
    'Aa.ts*** Add File: a.ts',
  ],
  ['apply_patch', 'an empty patch', { input: { patch: '', changes: [{ diff: '+x' }] } }, 'No data'],
  [
    'apply_patch',
    'changes of no known kind',
    structured({
      changes: [{ path: 'a', kind: {}, operation: 'add' }],
      files: [{ path: 'b', operation: 'deleted' }],
    }),
    'Db',
  ],
  ['web_fetch', 'a long page', structured({ content: 'x'.repeat(801) }), `${'x'.repeat(800)}…`],
  ['web_fetch', 'only a provider', structured({ provider: 'reader' }), 'readerNo preview'],
  ['web_search', 'text in place of results', { result: { content: parts('nothing') } }, 'nothing'],
  [
    'browser_observe',
    'empty structured content',
    { input: { url: '' }, result: { structuredContent: {}, url: 'u', snapshot: '', text: 'seen' } },
    'URLuseen',
  ],
  [
    'computer_action',
    'the corner',
    { input: { x: 0, y: 0 }, ...structured({ ref_count: 0 }) },
    'Coordinates0, 0',
  ],
  [
    'browser_remote_session',
    'the other id',
    structured({ session_id: '', id: 's', targets: [7, { url: 'u' }] }),
    'SessionsTargetsu',
  ],
  ['generate_image', 'nothing', {}, 'No image'],
  [
    'send',
    'parts of any type',
    { input: { text: '', message: { parts: [{ text: 'a' }, { type: 'link', text: 'b' }] } } },
    'a\nb',
  ],
  ['send', 'only a reply', { input: { reply_to: '7' } }, 'Reply to7'],
  ['list_schedule', 'no name', structured({ items: [{}] }), '(unnamed)'],
  [
    'get_contacts',
    'a call that runs',
    { ...structured({ contacts: [{ username: 'a' }] }), done: false },
    'No contacts',
  ],
  [
    'search_memory',
    'scores',
    structured({
      results: [
        { memory: 'a', score: 0.8 },
        { memory: 'b', score: '1' },
      ],
    }),
    'a0.80b',
  ],
  ['list_agents', 'no agents', structured({ agents: [] }), 'No tasks'],
])('%s with %s', (tool, _case, fields, text) => {
  expect(view(tool, fields).text()).toBe(text)
})

it.each<[string, Fields]>([
  ['two texts', { input: { old_text: 'before', new_text: '<b>after</b>' } }],
  ['a diff', { diff: '@@ -1 +1 @@\n-before\n+<b>after</b>\n' }],
])('shows an edit given as %s before its colours have come', (_form, fields) => {
  expect(view('edit', fields).text()).toMatch(/before.*<b>after<\/b>/s)
})

it('links a search result only when it leads to the web', () => {
  const urls = ['https://example.org/', 'javascript:alert(1)', 'tavro://open', 'file:///etc/passwd']
  const found = view('web_search', structured({ results: urls.map((url) => ({ title: 'Found', url })) }))
  expect(found.findAll('li')).toHaveLength(4)
  expect(found.findAll('a').map((link) => link.attributes('href'))).toEqual(['https://example.org/'])
})

it('reads a picture without a type as PNG', () => {
  const image = view('generate_image', { result: { content: [{ type: 'image', data: 'AA', mimeType: '' }] } })
  expect(image.get('img').attributes('src')).toBe('data:image/png;base64,AA')
})

it('opens the session of an agent that has one', async () => {
  const agents = view(
    'list_agents',
    structured({ agents: [{ agent_id: 'a' }, { agent_id: 'b', session_id: 's' }] }),
  )
  expect(agents.findAll('button')).toHaveLength(1)
  await agents.get('button').trigger('click')
  expect(open).not.toHaveBeenCalled()
  chat.currentBotId = 'bot'
  await agents.get('button').trigger('click')
  expect(open).toHaveBeenCalledWith({ sessionId: 's' })
})

import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { useFeedbackDialog } from '@/components/feedback/use-feedback-dialog'
import type { ErrorDetails } from '@/store/chat/types'
import { useUserStore } from '@/store/user'
import { mountInChat } from '../chat-view.fixtures'
import MessageBlock from './message-block.vue'

const chat = vi.hoisted(() => ({
  bots: [
    { id: 'b', current_user_permissions: ['manage'] },
    { id: 'other', current_user_permissions: ['chat'] },
  ],
  backgroundTaskFor: vi.fn(),
}))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => chat }))

async function card(
  error: ErrorDetails,
  { role = 'TEAM_ROLE_MEMBER', ...props }: Record<string, unknown> = {},
) {
  const block = { id: 1, type: 'error', ...error }
  const shown = mountInChat(MessageBlock, { props: { block, managedModel: undefined, ...props } })
  useUserStore().userInfo.role = String(role)
  await nextTick()
  return shown
}
type Card = Awaited<ReturnType<typeof card>>
const actions = (shown: Card) => shown.findAll('button, a').map((action) => action.text())

const QUOTA = { code: 'relay_refusal.included_quota_exhausted', request_id: 'r1' }
const AUTH = { code: 'agent.provider_auth_failed', args: { upstream: 'bad key' } }

it.each<[string, ErrorDetails, Record<string, unknown>, string[]]>([
  ['a member out of credits', QUOTA, {}, []],
  ['an owner out of credits', QUOTA, { role: 'OWNER' }, ['Go to Billing', 'Use API key']],
  ['a rate limit', { code: 'relay_refusal.rate_limited', args: { upstream: 'x' } }, {}, ['Contact support']],
  ['a key of their own', AUTH, { managedModel: false }, ['Provider settings', 'Copy', 'Details']],
  ['an unknown model', AUTH, {}, ['Report issue', 'Copy', 'Details']],
  ["the platform's model", AUTH, { managedModel: true }, ['Report issue', 'Copy']],
  [
    'an agent to sign in',
    { code: 'external_runtime.auth_required' },
    { botId: 'b' },
    ['Open Agent settings', 'Copy'],
  ],
  [
    'a session that may not be reset',
    { code: 'external_runtime.session_resume_failed' },
    {},
    ['Report issue', 'Copy'],
  ],
])('offers what helps for %s', async (_case, error, props, offered) => {
  expect(actions(await card(error, props))).toEqual(offered)
})

it('tells a member when the allowance renews and whom to ask, and drops a time that is none', async () => {
  const known = await card({ ...QUOTA, args: { resets_at: '2031-03-05T12:00:00Z' } })
  expect(known.text()).toMatch(/^Included plan credits.* resets on .*2031.*\. Contact your team admin$/)
  expect((await card({ ...QUOTA, args: { resets_at: 'soon' } })).text()).not.toMatch(/resets|soon/)
})

it('starts a report with everything that support needs', async () => {
  const shown = await card({
    content: 'Broke\nbadly',
    args: { upstream: 'why' },
    request_id: 'r1',
    trace_id: 't1',
  })
  await shown.get('button').trigger('click')
  const { open, prefill } = useFeedbackDialog()
  expect(open.value).toBe(true)
  expect(prefill.value).toEqual({ subject: 'Broke', body: 'Broke\nbadly\nwhy\nRequest ID: r1\nTrace ID: t1' })
})

const MISSING = { code: 'agent_dependency_missing', args: { dep_id: ' ffmpeg ', install_task_id: 'task' } }

it.each([
  ['stalled', 'Installing in the background…42 %'],
  ['completed', 'Installed. You can resend now.'],
  ['unknown', 'check its status.'],
  ['nonsense', "Retry from the bot's Dependencies tab."],
])('follows an installation that is %s', async (status, ending) => {
  chat.backgroundTaskFor.mockReturnValueOnce({
    taskId: 'task',
    status,
    stalled: false,
    outputTail: '1 %\r42 %\r\n\n',
  })
  const shown = await card(MISSING)
  expect(shown.text()).toMatch(/^ffmpeg isn't installed/)
  expect(shown.text().slice(-ending.length)).toBe(ending)
})

it('leads only a manager of the bot to its dependencies', async () => {
  const shown = await card(MISSING, { botId: 'b', botName: 'mira', sessionId: 's' })
  expect(actions(await card(MISSING, { botId: 'other' }))).toEqual([])
  await shown.get('button').trigger('click')
  await flushPromises()
  expect(shown.router.currentRoute.value.fullPath).toBe(
    '/bots/mira?tab=apps&dependency_id=ffmpeg&session_id=s',
  )
})

import { useQueryCache } from '@pinia/colada'
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent, h } from 'vue'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import type { AccessMemberRow } from './member-rows'
import type { AccessCandidates } from './useAccessCandidates'
import { useAccessMembers } from './useAccessMembers'
import { useChannelAccess } from './useChannelAccess'

const RULES = 'GET /bots/b/acl/rules'

async function openAccess(answers: Answers) {
  const Tab = defineComponent({
    setup(_props, { expose }) {
      const cache = useQueryCache()
      const access = useChannelAccess('b')
      const candidates = { people: [], groups: [] } as unknown as AccessCandidates
      const members = useAccessMembers('b', access, candidates)
      expose({ access, members, readAgain: () => cache.invalidateQueries() })
      return () => h('div')
    },
  })
  const { wrapper } = await mountWithAnswers(Tab, {}, answers)
  return wrapper.vm as unknown as {
    access: ReturnType<typeof useChannelAccess>
    members: ReturnType<typeof useAccessMembers>
    readAgain: () => Promise<unknown>
  }
}

it('keeps the lists through a failed read, unless they were changed before it', async () => {
  const answers = {
    'GET /bots/b/acl/default-effect': { default_effect: 'deny' },
    [RULES]: { items: [] } as object | number,
    'GET /bots/b/channel-managers': { items: [] },
  }
  const { access, readAgain } = await openAccess(answers)
  const isReadyAfter = async (reading: () => Promise<unknown>) => {
    await reading().catch(() => {})
    await flushPromises()
    return access.isAccessReady
  }

  answers[RULES] = 503
  expect(await isReadyAfter(readAgain)).toBe(true)
  expect(await isReadyAfter(access.reload)).toBe(false)
  answers[RULES] = { items: [] }
  expect(await isReadyAfter(readAgain)).toBe(true)
  answers[RULES] = 503
  expect(await isReadyAfter(readAgain)).toBe(true)
})

it('finds a rule whose answer was lost, and not that of another group', async () => {
  const blocked = (conversation_id: string) => ({
    enabled: true,
    effect: 'deny' as const,
    subject_channel_type: 'slack',
    source_scope: { conversation_type: 'group', conversation_id },
  })
  const answers: Answers = { [RULES]: { items: [] }, 'POST /bots/b/acl/rules': 409 }
  const { access } = await openAccess(answers)
  answers[RULES] = { items: ['C1', 'C2'].map((id) => ({ id, ...blocked(id) })) }
  expect(await access.createRule(blocked('C2'))).toMatchObject({ id: 'C2' })
})

it('shows the mode that a colleague has chosen meanwhile, as it decides what a change means', async () => {
  const answers = {
    'GET /bots/b/acl/default-effect': { default_effect: 'deny' },
    [RULES]: { items: [] },
    'GET /bots/b/channel-managers': { items: [] },
    'POST /bots/b/channel-managers': {},
  }
  const { access, members } = await openAccess(answers)
  expect(access.isBlacklist).toBe(false)
  answers['GET /bots/b/acl/default-effect'] = { default_effect: 'allow' }
  members.toggleManage({ key: 'ruth' } as AccessMemberRow, true)
  await expect.poll(() => access.isBlacklist).toBe(true)
})

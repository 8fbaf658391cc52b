import { useQueryCache } from '@pinia/colada'
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent, h } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { useChannelAccess } from './useChannelAccess'

const RULES = 'GET /bots/b/acl/rules'

it('keeps the lists through a failed read, unless they were changed before it', async () => {
  const answers = {
    'GET /bots/b/acl/default-effect': { default_effect: 'deny' },
    [RULES]: { items: [] } as object | number,
    'GET /bots/b/channel-managers': { items: [] },
  }
  const Tab = defineComponent({
    setup(_props, { expose }) {
      const cache = useQueryCache()
      const access = useChannelAccess('b')
      expose({ access, readAgain: () => cache.invalidateQueries() })
      return () => h('div')
    },
  })
  const { wrapper } = await mountWithAnswers(Tab, {}, answers)
  const { access, readAgain } = wrapper.vm as unknown as {
    access: ReturnType<typeof useChannelAccess>
    readAgain: () => Promise<unknown>
  }
  const isReadyAfter = async (reading: () => Promise<unknown>) => {
    await reading().catch(() => {})
    await flushPromises()
    return access.isAccessReady
  }

  answers[RULES] = 503
  expect(await isReadyAfter(readAgain)).toBe(true)
  expect(await isReadyAfter(access.reloadLists)).toBe(false)
  answers[RULES] = { items: [] }
  expect(await isReadyAfter(readAgain)).toBe(true)
  answers[RULES] = 503
  expect(await isReadyAfter(readAgain)).toBe(true)
})

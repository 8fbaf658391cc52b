import { useQueryCache } from '@pinia/colada'
import { expect, it } from 'vitest'
import { botAppsQueryKey } from '@/composables/api/useApps'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { useBotAppList } from './useBotAppList'

it('reads the list on the first visit, however new the answer is that another page has read', async () => {
  function setup() {
    useQueryCache().setQueryData(botAppsQueryKey('b'), { workspace_state: 'running' })
    const { workspaceState } = useBotAppList(
      () => 'b',
      () => false,
    )
    return () => workspaceState.value
  }
  const answers = { 'GET /bots/b/apps': { workspace_state: 'not_running' } }
  const { wrapper } = await mountWithAnswers({ setup }, {}, answers)
  expect(wrapper.text()).toBe('not_running')
})

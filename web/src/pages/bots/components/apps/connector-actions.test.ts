import { toast } from '@tavro/ui'
import { expect, it, vi } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import ConnectorActions from './connector-actions.vue'

it('switches a connector off also when the first answer was lost', async () => {
  const answers = [() => Promise.reject(new TypeError('Failed to fetch')), () => ({})]
  const { wrapper, calls } = await mountWithAnswers(
    ConnectorActions,
    { botId: 'b', catalog: new Map() },
    {
      get 'PATCH /bots/b/connectors/c'() {
        return answers.shift()!()
      },
    },
  )
  const refused = vi.spyOn(toast, 'error')
  const { setEnabled } = wrapper.vm as unknown as InstanceType<typeof ConnectorActions>
  await setEnabled({ connection_id: 'c', enabled: true }, false)
  expect(calls).toHaveLength(2)
  expect(refused).not.toHaveBeenCalled()
})

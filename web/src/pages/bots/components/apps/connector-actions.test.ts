import { toast } from '@tavro/ui'
import { expect, it, vi } from 'vitest'
import { lostOnce, mountWithAnswers } from '@/lib/answering-server.fixtures'
import ConnectorActions from './connector-actions.vue'

it('switches a connector off also when the first answer was lost', async () => {
  const { wrapper, calls } = await mountWithAnswers(
    ConnectorActions,
    { botId: 'b', catalog: new Map() },
    { 'PATCH /bots/b/connectors/c': lostOnce() },
  )
  const refused = vi.spyOn(toast, 'error')
  const { setEnabled } = wrapper.vm as unknown as InstanceType<typeof ConnectorActions>
  await setEnabled({ connection_id: 'c', enabled: true }, false)
  expect(calls).toHaveLength(2)
  expect(refused).not.toHaveBeenCalled()
})

/*
 * Mounts a throwaway component around the composable, stages a key against a canned answer and
 * checks that a clock running an hour ahead of the server does not expire it.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { useAgentAuthorization } from './useAgentAuthorization'

it('keeps a key for as long as the server does when this computer has the wrong time', async () => {
  const serverTime = Date.now() - 3600_000
  // By this computer's clock the key ran out 50 minutes ago; only the Date header tells that ten
  // minutes are left.
  const staged = { id: 'a', runtime: 'codex', status: 'ready', expires_at: new Date(serverTime + 600_000) }
  const headers = { Date: new Date(serverTime).toUTCString() }
  let authorization!: ReturnType<typeof useAgentAuthorization>
  const form = defineComponent(() => {
    authorization = useAgentAuthorization(() => 'codex', 'key')
    return () => null
  })
  await mountWithAnswers(form, {}, { 'POST /agent-authorizations': Response.json(staged, { headers }) })
  await authorization.start('api_key', 'secret')
  await flushPromises()
  expect([authorization.ready.value, authorization.error.value]).toEqual([true, ''])
})

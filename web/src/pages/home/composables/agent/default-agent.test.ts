import { expect, it } from 'vitest'
import { defaultAgentAvailability, type DefaultAgentSources } from './default-agent'

const pilot = { id: 'p', runtime: 'acp', metadata: { provider: 'pilot', managed: { key: 'k' } } }
const having = <Data>(data: Data) => ({ data, loading: false })
const usable: DefaultAgentSources = {
  settings: having({ chat_runtime: 'acp_agent', default_bot_agent_id: 'p', chat_acp_project_path: ' ' }),
  agents: having([pilot]),
  profiles: having([{ id: 'Pilot', managed_fields: [{ id: 'key', required: true }] }]),
  mayRunCommands: true,
}
const because = (key: string) => ({ messageKey: `chat.${key}` })

it.each<[Partial<DefaultAgentSources>, object]>([
  [{}, { input: { botAgentId: 'p', runtime: 'acp', agentId: 'pilot', projectPath: '/data' } }],
  [{ settings: { loading: true } }, { loading: true }],
  [{ settings: having({ chat_runtime: 'model' }), mayRunCommands: false }, {}],
  [{ mayRunCommands: false }, because('defaultAgentNoWorkspaceExec')],
  [{ settings: having({ chat_runtime: 'codex' }) }, because('defaultAgentMissing')],
  [{ agents: { loading: true } }, { ...because('defaultExternalAgentLoading'), loading: true }],
  [{ agents: { loading: false } }, because('defaultAgentUnavailable')],
  [{ agents: having([{ ...pilot, enabled: false }]) }, because('defaultAgentDisabled')],
  [
    { agents: having([{ id: 'p', runtime: 'codex', metadata: { auth: 'api_key' } }]) },
    because('defaultAgentNotConfigured'),
  ],
  [{ agents: having([{ ...pilot, metadata: { provider: 'pilot' } }]) }, because('defaultAgentNotConfigured')],
  [{ profiles: having([]) }, because('defaultAgentUnavailable')],
])('with %j the default agent is %j', (change, availability) => {
  expect(defaultAgentAvailability({ ...usable, ...change })).toEqual(availability)
})

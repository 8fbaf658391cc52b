import { ClaudeCode, Codex, CodexColor, Xai } from '@tavro/icons'
import { expect, it } from 'vitest'
import { sessionAgentProvider } from './bot-agents'
import { externalAgentDisplayName, externalAgentIcon } from './external-agents'

const agents = [
  { id: 'a', runtime: 'acp', metadata: { provider: ' Gemini ' } },
  { id: 'b', runtime: 'codex' },
]

it.each([
  ['a direct runtime, whatever agent it names', 'claude-code', { bot_agent_id: 'a' }, 'claude-code'],
  ['the profile of its agent', 'acp_agent', { bot_agent_id: ' a ' }, 'gemini'],
  ['the runtime of an agent without a profile', 'acp_agent', { bot_agent_id: 'b' }, 'codex'],
  [
    'nothing for an agent that is gone',
    'acp_agent',
    { bot_agent_id: 'gone', metadata: { acp_agent_id: 'x' } },
    '',
  ],
  [
    'its runtime metadata first',
    'acp_agent',
    { runtime_metadata: { acp_agent_id: 'New' }, metadata: { acp_agent_id: 'old' } },
    'new',
  ],
  ['the metadata of older sessions', 'acp_agent', { metadata: { acp_agent_id: 'old' } }, 'old'],
])('finds the agent of a session: %s', (_case, runtime, session, provider) => {
  expect(sessionAgentProvider(runtime, session, agents)).toBe(provider)
})

it.each([
  [' CODEX ', 'Codex', Codex, CodexColor],
  ['claude-code', 'Claude Code', ClaudeCode, undefined],
  ['grok-build', 'Grok Build', Xai, Xai],
  [' Gemini', 'Gemini', undefined, undefined],
  ['', 'Agent', undefined, undefined],
  [7, 'Agent', undefined, undefined],
])('names and draws the agent %j', (id, name, icon, colorIcon) => {
  expect(externalAgentDisplayName(id, 'Agent')).toBe(name)
  if (icon) expect(externalAgentIcon(id)).toBe(icon)
  if (colorIcon) expect(externalAgentIcon(id, true)).toBe(colorIcon)
})

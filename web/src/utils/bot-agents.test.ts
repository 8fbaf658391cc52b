/*
 * Checks how agent records and sessions are turned into provider ids, names, icons, a configured
 * state and the options of a picker. Ids arrive with stray spaces and capitals on purpose, since
 * the helpers normalize them before comparing. Icons are compared by identity with the exports of
 * the icon package.
 */
import { ClaudeCode, Codex, CodexColor, Xai } from '@tavro/icons'
import { expect, it } from 'vitest'
import {
  botAgentRuntimeOptions,
  isDirectBotAgentConfigured,
  sessionAgentProvider,
  suggestBotAgentName,
} from './bot-agents'
import { externalAgentDisplayName, externalAgentIcon } from './external-agents'

/**
 * The first agent takes its provider from metadata; the second has none and falls back to its
 * direct runtime.
 */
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
  // A session that names an agent never falls through to its metadata, so the "gone" case yields
  // an empty string despite its acp_agent_id.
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
  // Rows without an icon skip the check, so they only prove the name.
  if (icon) expect(externalAgentIcon(id)).toBe(icon)
  if (colorIcon) expect(externalAgentIcon(id, true)).toBe(colorIcon)
})

// The mode must belong to the runtime, so codex with claude_account fails. An API key also needs a
// stored credential id, while an account login doesn't.
it.each([
  [{ runtime: 'codex', metadata: { auth: 'chatgpt' } }, true],
  [{ runtime: 'codex', metadata: { auth: 'claude_account' } }, false],
  [{ runtime: 'Codex', metadata: { auth: 'api_key' } }, false],
  [{ runtime: 'codex', metadata: { auth: 'API_KEY' }, agent_credential_id: 'key' }, true],
  [{ runtime: 'grok-build' }, false],
  [{ runtime: 'acp' }, null],
])('tells whether %j is configured', (agent, isConfigured) => {
  expect(isDirectBotAgentConfigured(agent)).toBe(isConfigured)
})

it('suggests a name that is free in any case of letters', () => {
  // Names are compared trimmed and in lower case, so both "Codex" and "Codex 2" are taken and
  // counting reaches 3.
  expect(suggestBotAgentName('codex', [{ name: ' Codex' }, { name: 'codex 2' }])).toBe('Codex 3')
  expect(suggestBotAgentName('pilot', [], ' Pilot ')).toBe('Pilot')
})

it('offers the direct runtimes first, and no profile that repeats one', () => {
  // "Codex" normalizes to a direct runtime and is dropped, while "acp" isn't one and stays.
  const options = botAgentRuntimeOptions([
    { id: 'Codex' },
    { id: 'acp' },
    { id: 'Pilot', display_name: ' Pilot 2 ' },
  ])
  expect(options.map(({ value, runtime, label }) => [value, runtime, label])).toEqual([
    ['codex', 'codex', 'Codex'],
    ['claude-code', 'claude-code', 'Claude Code'],
    ['grok-build', 'grok-build', 'Grok Build'],
    ['acp', 'acp', 'ACP'],
    ['pilot', 'acp', 'Pilot 2'],
  ])
})

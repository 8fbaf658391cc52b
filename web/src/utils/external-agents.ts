/** The coding agents that a bot can run: how their ids are read, and what they are called and look like. */
import { Bot } from '@lucide/vue'
import { Acp, ClaudeCode, ClaudeCodeColor, Codex, CodexColor, Xai } from '@tavro/icons'
import type { Component } from 'vue'
import { normalizeAgentID } from './bot-agent-runtimes'

type AgentIdentity = { name: string; icon: Component; colorIcon?: Component }

const KNOWN_AGENTS = new Map<string, AgentIdentity>([
  ['acp', { name: 'ACP', icon: Acp }],
  ['codex', { name: 'Codex', icon: Codex, colorIcon: CodexColor }],
  ['claude-code', { name: 'Claude Code', icon: ClaudeCode, colorIcon: ClaudeCodeColor }],
  ['grok-build', { name: 'Grok Build', icon: Xai }],
])

/** Agents of the server's own profiles are called by their id. */
export function externalAgentDisplayName(agentID: unknown, fallback = ''): string {
  const id = normalizeAgentID(agentID)
  return id ? (KNOWN_AGENTS.get(id)?.name ?? String(agentID).trim()) : fallback
}

export function externalAgentIcon(agentID: unknown, color = false): Component {
  const agent = KNOWN_AGENTS.get(normalizeAgentID(agentID))
  return (color && agent?.colorIcon) || agent?.icon || Bot
}

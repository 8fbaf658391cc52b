/*
 * Gives spawned agents chats of their own and adds the session ids to tool results.
 * `withSubagentSessions` looks at a finished tool block, creates the chat on a first spawn and
 * then rewrites the result. The link between parent and child lives only in the metadata of the
 * child's record, which `subagentOf` searches.
 */
import { randomUUID } from 'node:crypto'
import { asRecord, asText } from '@/utils/records'
import { type Chat, chats } from '../world/chats'
import { newSession, type ToolBlock } from '../world/session'
import { publishActivity } from './activity'
import type { Run } from './run'

/**
 * Agent ids are matched within one parent chat, so two chats may use the same agent id.
 */
const subagentOf = ({ state, chat }: Run, agentId: unknown) =>
  [...chats(state).values()].find(
    ({ record }) =>
      record.metadata.parent_session_id === chat.record.id && record.metadata.agent_id === agentId,
  )

function startSubagent({ state, chat }: Run, agentId: string, task: string, answer: string) {
  const { id: parent_session_id, bot_id, created_by_user_id } = chat.record
  const metadata = { parent_session_id, agent_id: agentId }
  const record = newSession(bot_id, created_by_user_id, { type: 'subagent', title: task, metadata })
  // Task and answer share one turn id and position; only their message ids differ.
  const turn = { turn_id: randomUUID(), turn_position: 1, timestamp: record.created_at }
  const subagent: Chat = {
    record,
    turns: [
      { ...turn, id: randomUUID(), role: 'user', text: task },
      { ...turn, id: randomUUID(), role: 'assistant', messages: [{ id: 0, type: 'text', content: answer }] },
    ],
  }
  // The chat is stored before the event goes out, so whoever reacts to the event can find it.
  chats(state).set(record.id, subagent)
  publishActivity(state, bot_id, { type: 'session_created', session_id: record.id })
}

/** A spawned agent gets a session of its own, and the results that name the agent name that session too. */
export function withSubagentSessions(run: Run, { name, input = {}, output }: ToolBlock): unknown {
  if (!['spawn_agent', 'send_message', 'list_agents'].includes(name)) return output
  const result = asRecord(asRecord(output).structuredContent)
  // A repeated spawn result with the same agent id keeps the existing chat and adds no second one.
  if (name === 'spawn_agent' && !subagentOf(run, input.id)) {
    const answer = asText(result.text) || 'I have sent what I found to the chat that asked for it.'
    startSubagent(run, asText(input.id), asText(input.task), answer)
  }
  // Has to run after the spawn above, so that a new agent's result finds its session. An agent
  // without one gets `undefined`, which JSON leaves out.
  const withSession = (agent: unknown) => ({
    ...asRecord(agent),
    session_id: subagentOf(run, asRecord(agent).agent_id)?.record.id,
  })
  const { agents } = result
  return {
    structuredContent: Array.isArray(agents) ? { agents: agents.map(withSession) } : withSession(result),
  }
}

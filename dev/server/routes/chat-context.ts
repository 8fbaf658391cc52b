import { invocationOf } from '../chat/requests'
import type { Call } from '../core/call'
import { limitOf } from '../core/paging'
import { dataPlane, get } from '../core/route'
import { type Chat, chatOf } from '../world/chats'
import { catalogOf, findModel } from '../world/models'
import type { Turn } from '../world/session'

/*
 * How full a model's context is. Nothing counts tokens here: four characters pass for one, and the parts that a chat
 * doesn't show (instructions, tools) have a fixed size.
 */

const DEFAULT_WINDOW = 200_000
const OUTPUT_RESERVE = 16_000
const SUMMARY_TOKENS = 900
/** The share of the window from which older turns are condensed. */
const COMPACT_AT = 0.8

const INSTRUCTIONS = [
  { kind: 'system_prompt', token_estimate: 2150 },
  { kind: 'bot_identity', token_estimate: 180 },
  { kind: 'workspace_instruction', token_estimate: 640 },
  { kind: 'skills_catalog', token_estimate: 310 },
  { kind: 'memory_recall', token_estimate: 420 },
]
const TOOLS = [{ token_estimate: 6800 }]

const sum = (sizes: readonly number[]) => sizes.reduce((total, size) => total + size, 0)
const FIXED_TOKENS = sum([...INSTRUCTIONS, ...TOOLS].map(({ token_estimate }) => token_estimate))

const tokensOf = ({ text, messages }: Turn) => Math.round(JSON.stringify([text, messages]).length / 4)

/** The window of the model that is asked about, else of the one that the session last ran on. */
function modelOf({ state, team, query }: Call, { record }: Chat) {
  const modelId = query.get('model_id') || record.preferred_chat_model_id || 'deep'
  const model = findModel(catalogOf(state, team.id), modelId)
  return { name: model?.model_id, window: model?.config?.context_window ?? DEFAULT_WINDOW }
}

/** When the conversation is too long, its oldest turns have been condensed into a summary. */
function contextOf(turnSizes: readonly number[], window: number) {
  const auto_tokens = window * COMPACT_AT
  let conversation = sum(turnSizes)
  let dropped = 0
  for (const size of turnSizes) {
    if (FIXED_TOKENS + conversation <= auto_tokens) break
    conversation -= size
    dropped += 1
  }
  const summary = dropped > 0 ? SUMMARY_TOKENS : 0
  return {
    used: FIXED_TOKENS + summary + conversation,
    compaction: { enabled: true, auto_tokens },
    pieces: {
      breakdown: [
        ...INSTRUCTIONS,
        { kind: 'conversation_summary', token_estimate: summary },
        { kind: 'conversation_event', token_estimate: conversation },
      ],
      tool_defs: TOOLS,
      budget_plan: { window, output_reserve: OUTPUT_RESERVE },
    },
    selection: {
      dropped,
      drop_reasons: { summary_coverage: dropped },
      drop_reason_tokens: { summary_coverage: sum(turnSizes) - conversation },
    },
  }
}

export default dataPlane(
  get('/bots/{bot_id}/sessions/{session_id}/status', { needs: 'chat' }, (call) => {
    const chat = chatOf(call.state, call.bot, call.params.session_id)
    const { window } = modelOf(call, chat)
    const { used, pieces, compaction } = contextOf(chat.turns.map(tokensOf), window)
    return {
      message_count: chat.turns.length,
      context_usage: { ...pieces, used_tokens: used, context_window: window, compaction },
    }
  }),

  get('/bots/{bot_id}/sessions/{session_id}/context-lifecycle', { needs: 'chat' }, (call) => {
    const chat = chatOf(call.state, call.bot, call.params.session_id)
    const { name, window } = modelOf(call, chat)
    const limit = limitOf(call.query, 50)
    const sizes = chat.turns.map(tokensOf)
    const replies = [...chat.turns.entries()].filter(([, { role }]) => role === 'assistant').reverse()
    const turns = replies.slice(0, limit).map(([index, reply]) => {
      const { used, pieces, selection } = contextOf(sizes.slice(0, index), window)
      return {
        assistant_message_id: reply.id,
        created_at: reply.timestamp,
        status: reply.messages?.some(({ type }) => type === 'error') ? 'failed_provider' : 'completed',
        snapshot: { ...pieces, model: name, counts: { token_estimate: used }, selection },
      }
    })
    return { has_more: replies.length > limit, turns }
  }),

  /** Tells a client what became of a message, when the answer was lost. */
  get('/bots/{bot_id}/sessions/{session_id}/invocations/{invocation_id}', { needs: 'chat' }, (call) => {
    const { run } = invocationOf(call.state, call.user, call.params.invocation_id) ?? {}
    if (run?.chat.record.id !== call.params.session_id) return { found: false }
    return { found: true, run_id: run.id, turn_id: run.view.turn_id, status: run.view.status }
  }),
)

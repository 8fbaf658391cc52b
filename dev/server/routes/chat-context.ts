import { invocationOf } from '../chat/requests'
import { dataPlane, get } from '../core/route'
import { chatOf } from '../world/chats'
import type { Turn } from '../world/session'

/*
 * How full a model's context is. Nothing counts tokens here: four characters pass for one, and the parts that a chat
 * doesn't show (instructions, tools) have a fixed size.
 */

const WINDOW = 200_000
const OUTPUT_RESERVE = 16_000
const COMPACT_AT = 160_000

const INSTRUCTIONS = [
  { kind: 'system_prompt', token_estimate: 2150 },
  { kind: 'bot_identity', token_estimate: 180 },
  { kind: 'workspace_instruction', token_estimate: 640 },
  { kind: 'skills_catalog', token_estimate: 310 },
  { kind: 'memory_recall', token_estimate: 420 },
]
const TOOLS = [{ token_estimate: 6800 }]

const tokensOf = ({ text, messages }: Turn) => Math.round(JSON.stringify([text, messages]).length / 4)

/** With the tokens of the conversation; when they are too many, the oldest have been condensed. */
function contextOf(conversation: number) {
  const token_estimate = Math.min(conversation, COMPACT_AT)
  const breakdown = [...INSTRUCTIONS, { kind: 'conversation_event', token_estimate }]
  const used = [...breakdown, ...TOOLS].reduce((sum, part) => sum + part.token_estimate, 0)
  const budget_plan = { window: WINDOW, output_reserve: OUTPUT_RESERVE }
  return { breakdown, tool_defs: TOOLS, budget_plan, used }
}

const lifecycleOf = (reply: Turn, { used, ...context }: ReturnType<typeof contextOf>) => ({
  assistant_message_id: reply.id,
  created_at: reply.timestamp,
  status: reply.messages?.some(({ type }) => type === 'error') ? 'failed_provider' : 'completed',
  snapshot: { ...context, counts: { token_estimate: used } },
})

export default dataPlane(
  get('/bots/{bot_id}/sessions/{session_id}/status', { needs: 'chat' }, ({ state, bot, params }) => {
    const { turns } = chatOf(state, bot, params.session_id)
    const { used, ...context } = contextOf(turns.reduce((sum, turn) => sum + tokensOf(turn), 0))
    const compaction = { enabled: true, auto_tokens: COMPACT_AT }
    return {
      message_count: turns.length,
      context_usage: { ...context, used_tokens: used, context_window: WINDOW, compaction },
    }
  }),

  get('/bots/{bot_id}/sessions/{session_id}/context-lifecycle', { needs: 'chat' }, (call) => {
    const { turns } = chatOf(call.state, call.bot, call.params.session_id)
    const limit = Number(call.query.get('limit')) || 50
    let conversation = 0
    const replies = turns.flatMap((turn) => {
      const context = contextOf(conversation)
      conversation += tokensOf(turn)
      return turn.role === 'assistant' ? [lifecycleOf(turn, context)] : []
    })
    return { has_more: replies.length > limit, turns: replies.toReversed().slice(0, limit) }
  }),

  /** For a client that never learned whether its message arrived. */
  get('/bots/{bot_id}/sessions/{session_id}/invocations/{invocation_id}', { needs: 'chat' }, (call) => {
    const { run } = invocationOf(call.state, call.user, call.params.invocation_id) ?? {}
    if (run?.chat.record.id !== call.params.session_id) return { found: false }
    return { found: true, run_id: run.id, turn_id: run.view.turn_id, status: run.view.status }
  }),
)

import type {
  AbortFrame,
  ControlAckFrame,
  ToolApprovalResponseFrame,
  UserInputResponseFrame,
} from '@/store/chat/types'
import { liveSlice, type State } from '../core/state'
import type { Bot } from '../world/bots'
import { activeRun, type Decision } from './run'

export type ControlFrame = AbortFrame | ToolApprovalResponseFrame | UserInputResponseFrame

/** The answers to stops and decisions, keyed by control id, so that a repeated one changes nothing. */
const controls = liveSlice(() => new Map<string, ControlAckFrame>())

export function controlRun(state: State, bot: Bot, frame: ControlFrame): ControlAckFrame {
  const { control_id, session_id, run_id, type: control } = frame
  const known = controls(state).get(control_id)
  if (known) return known
  const ack = {
    type: 'control_ack',
    control_id,
    control,
    session_id,
    run_id,
    ...apply(state, bot, frame),
  } as const
  controls(state).set(control_id, ack)
  return ack
}

function apply(state: State, bot: Bot, frame: ControlFrame): Pick<ControlAckFrame, 'applied' | 'code'> {
  const active = activeRun(state, frame.session_id)
  const run = active?.id === frame.run_id && active.chat.record.bot_id === bot.id ? active : undefined
  if (frame.type === 'abort') {
    // The reply may have ended by itself meanwhile, which is no error.
    run?.stop()
    return { applied: run !== undefined }
  }
  if (run?.decide(frame.decision_id, decisionOf(frame))) return { applied: true }
  const code = frame.type === 'tool_approval_response' ? 'tool_approval.expired' : 'user_input.expired'
  return { applied: false, code }
}

function decisionOf(frame: ToolApprovalResponseFrame | UserInputResponseFrame): Decision {
  if (frame.type === 'user_input_response') {
    return frame.canceled ? { kind: 'canceled' } : { kind: 'answered', answers: frame.answers ?? [] }
  }
  return { kind: frame.decision === 'approve' ? 'approved' : 'rejected', reason: frame.reason }
}

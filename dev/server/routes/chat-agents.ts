/*
 * Gives clients access to the agent behind a session: its runtime status, model, mode, reasoning
 * effort, commands and goal. Each handler first looks the session up through chatOf, by way of
 * chatIn or recordIn, and passes what it finds to a helper that does the work. Routes that only
 * read ask for the chat permission, while the others share the stricter steering requirement.
 */
import { executeCommand } from '../chat/agents/commands'
import { goals } from '../chat/agents/replies'
import { acpStatusOf, changeAcp, controlsOf, setMode } from '../chat/agents/sessions'
import { activeRun } from '../chat/run'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { dataPlane, del, get, patch, post } from '../core/route'
import { chatOf } from '../world/chats'

const ACP = '/bots/{bot_id}/sessions/{session_id}/acp-runtime'
const CONTROLS = '/bots/{bot_id}/sessions/{session_id}/runtime-controls'

type SessionCall = Pick<Call, 'state' | 'bot'> & { params: { session_id: string } }

const chatIn = ({ state, bot, params }: SessionCall) => chatOf(state, bot, params.session_id)
const recordIn = (call: SessionCall) => chatIn(call).record

/**
 * Throws 409 unless the session's controls report the goal capability, so an undefined result
 * means that goals are supported but none is set.
 */
function goalIn(call: SessionCall) {
  const record = recordIn(call)
  if (!controlsOf(call.state, record).capabilities?.goal)
    throw new Failure(409, 'runtime_control.unsupported')
  return goals(call.state).get(record.id)
}

/** Steering an agent needs the permission to run commands, since the agent runs them in the workspace. */
const steering = { needs: 'workspace_exec' } as const

export default dataPlane(
  get(ACP, { needs: 'chat' }, (call) => acpStatusOf(call.state, recordIn(call))),
  post(ACP, steering, (call) => acpStatusOf(call.state, recordIn(call))),
  patch(`${ACP}/model`, steering, (call) =>
    changeAcp(call.state, recordIn(call), { modelId: call.body('model_id').model_id }),
  ),
  patch(`${ACP}/mode`, steering, (call) =>
    changeAcp(call.state, recordIn(call), { modeId: call.body('mode_id').mode_id }),
  ),
  patch(`${ACP}/reasoning`, steering, (call) =>
    changeAcp(call.state, recordIn(call), { effort: call.body('reasoning_effort').reasoning_effort }),
  ),
  /** The scripted agent remembers nothing, so there is nothing to forget once the request is allowed. */
  del(`${ACP}/native-session`, steering, (call) => {
    const { session_id = '' } = acpStatusOf(call.state, recordIn(call))
    if (activeRun(call.state, session_id)) throw new Failure(409, 'acp.runtime_conflict')
  }),

  get(CONTROLS, { needs: 'chat' }, (call) => controlsOf(call.state, recordIn(call))),
  patch(`${CONTROLS}/mode`, steering, (call) => {
    const { mode_id, mode_kind = 'permission' } = call.body('mode_id')
    setMode(call.state, recordIn(call), mode_id, mode_kind)
    // The controls are read again after setMode, so that the answer shows the state as changed.
    return controlsOf(call.state, recordIn(call))
  }),
  post(`${CONTROLS}/commands`, steering, (call) =>
    executeCommand(call.state, chatIn(call), call.body('command').command),
  ),

  get(`${CONTROLS}/goal`, { needs: 'chat' }, (call) => ({ goal: goalIn(call) })),
  post(`${CONTROLS}/goal`, steering, (call) => {
    const { action } = call.body('action')
    const goal = goalIn(call)
    // A missing goal and an unknown action get the same refusal, so a second clear in a row ends
    // in 400.
    if (!goal || (action !== 'pause' && action !== 'clear'))
      throw new Failure(400, 'runtime_control.request_invalid')
    // Pausing changes the stored goal in place, while clearing removes its entry. The answer then
    // holds the paused goal or undefined.
    if (action === 'pause') goal.status = 'paused'
    else goals(call.state).delete(call.params.session_id)
    return { goal: goalIn(call) }
  }),
)

/*
 * Prompts that mean something to an external agent only; every other prompt gets the usual replies.
 *
 * | prompt         | reply                                                           |
 * |----------------|-----------------------------------------------------------------|
 * | /goal TEXT     | sets the goal and makes a start; the goal stays active          |
 * | /goal resume   | finishes the work, and completes the goal                       |
 * | /review        | a short review                                                  |
 * | quota          | uses up the five-hour limit of the agent's account              |
 * | forgotten      | fails, since the agent's own session can't be resumed           |
 * | (in plan mode) | a plan                                                          |
 */
import type { RuntimeGoal } from '@tavro/sdk'
import { Failure } from '../../core/failure'
import { slice, type State } from '../../core/state'
import { isAuthenticated } from '../../world/agents'
import type { Chat } from '../../world/chats'
import { write } from '../play'
import type { Reply } from '../prompts'
import { type Run, RunFailed } from '../run'
import { agentOfSession, controlsOf, isPlanning } from './sessions'

/** The agents' goals, keyed by session id. */
export const goals = slice('agent-goals', () => new Map<string, RuntimeGoal>())

const GOAL_BEGUN = `I will keep at this until it is done. First I am reading the code and running the tests, to see where we stand.

Two of the eighteen tests fail, both in \`berth.test.ts\`. I am starting with those.`

const GOAL_REACHED =
  'Both tests assumed that a berth is free at midnight. I mended the check, and all eighteen pass.'

const PLAN = `Here is how I would go about it. Nothing is changed yet.

1. Read how berths are assigned today.
2. Write a test that shows what is missing.
3. Make the change, and run all tests.`

const REVIEW = `I read the changes of this branch. One remark: \`assignBerth\` compares local times, which goes wrong in the night when the clocks change.`

function goalWords(state: State, { record }: Chat, prompt: string): string | undefined {
  const words = /^\/goal\s+(.+)$/s.exec(prompt.trim())?.[1]
  return record.runtime_type !== 'model' && controlsOf(state, record).capabilities?.goal ? words : undefined
}

/** Refuses what the agent would refuse before it starts a run. */
export function checkAgentPrompt(state: State, chat: Chat, prompt: string) {
  const words = goalWords(state, chat, prompt)
  if (words && isPlanning(chat.record)) throw new Failure(409, 'runtime_control.goal_requires_default_mode')
  if (words === 'resume' && !goals(state).has(chat.record.id))
    throw new Failure(409, 'runtime_control.request_invalid')
}

async function pursue(run: Run, words: string) {
  const { state, chat } = run
  const resumed = words === 'resume' ? goals(state).get(chat.record.id) : undefined
  const goal = resumed ?? { objective: words, status: 'active', time_used_seconds: 0 }
  goal.status = 'active'
  goals(state).set(chat.record.id, goal)
  const began = Date.now()
  try {
    await run.pause(2000)
    await write(run, resumed ? GOAL_REACHED : GOAL_BEGUN)
    if (resumed && goal.status === 'active') goal.status = 'complete'
  } finally {
    goal.time_used_seconds = (goal.time_used_seconds ?? 0) + Math.ceil((Date.now() - began) / 1000)
    if (run.isStopped) goal.status = 'paused'
  }
}

async function loseSession(run: Run) {
  await write(run, 'Picking up where we left off.')
  throw new RunFailed('external_runtime.session_resume_failed', { message: 'the agent has lost it' })
}

export function agentReplyTo({ state, chat }: Run, prompt: string): Reply | undefined {
  const { record } = chat
  if (record.runtime_type === 'model') return undefined
  const agent = agentOfSession(state, record)
  if (agent && !isAuthenticated(agent)) throw new RunFailed('external_runtime.auth_required')
  const words = goalWords(state, chat, prompt)
  if (words) return { title: words, write: (run) => pursue(run, words) }
  if (/^\/review\b/.test(prompt)) return { title: 'Review', write: (run) => write(run, REVIEW) }
  if (prompt === 'forgotten') return { title: prompt, write: loseSession }
  if (isPlanning(record)) return { title: prompt, write: (run) => write(run, PLAN) }
  if (agent && prompt === 'quota') agent.usedPercent = 100
  return undefined
}

/*
 * Runs replies in a chat, one after another. `startRun` hands the run back at once while `perform`
 * writes the reply in the background and ends the run as completed, aborted or errored. The
 * callback given to each run leads to `startNext`, which takes a waiting input, turns it into a
 * user message and calls `startRun` again. The queues of the chat are the state that links one run
 * to the next.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ChatAttachment, SkillActivation } from '@/store/chat/types'
import type { State } from '../core/state'
import { type Chat, chats } from '../world/chats'
import type { Turn } from '../world/session'
import { renameSession } from './activity'
import { agentReplyTo } from './agents/replies'
import { paced } from './pace'
import { takeSteers } from './play'
import { replyTo } from './prompts'
import { queuesOf } from './queues'
import { activeRun, Run, RunFailed, type RunRequest } from './run'

const ADMISSION_MS = 60
const TITLE_MS = 1500
const STOPPING_MS = 150
const NEXT_INPUT_MS = 400

/** Begins a reply and lets it write itself. */
export function startRun(state: State, chat: Chat, request: RunRequest): Run {
  const run = new Run(state, chat, request, () => startNext(state, chat))
  void perform(run)
  return run
}

async function perform(run: Run) {
  // An async function runs at once up to its first await. Without the await below, `open` would
  // run before `startRun` has returned.
  const { state, chat, request } = run
  // The sender first gets the frame "run_accepted".
  await Promise.resolve()
  run.open()
  try {
    await run.pause(ADMISSION_MS)
    run.setStatus('running')
    const prompt = request.prompt.text ?? ''
    const reply = agentReplyTo(run, prompt) ?? replyTo(prompt)
    const title = reply.title || request.prompt.attachments?.[0]?.name
    const giveTitle = () => {
      // This runs from the timer and again after writing, so a short reply gets its title too. A
      // title that the chat already has is kept.
      if (title && !chat.record.title) renameSession(state, chat, title)
    }
    state.after(paced(state, TITLE_MS), giveTitle)
    await reply.write(run)
    giveTitle()
    await takeSteers(run)
    run.end('completed')
  } catch (error) {
    // The stop is checked before the kind of error, so whatever is thrown after a stop ends the
    // run as aborted, even a `RunFailed`.
    if (run.isStopped) {
      await sleep(paced(state, STOPPING_MS))
      run.end('aborted')
    } else if (error instanceof RunFailed) run.end('errored', error)
    else {
      state.log(`A reply broke off: ${(error as Error).stack}`)
      run.end('errored', new RunFailed('runtime_run_failed'))
    }
  }
}

/** Sends the next input that waited for the reply's end. Additions that came too late for it go first. */
function startNext(state: State, chat: Chat) {
  const queues = queuesOf(state, chat.record.id)
  // `splice(0)` empties the steer queue and `unshift` keeps its order: steers a, b before a
  // follow-up c give a, b, c.
  queues['follow-up'].unshift(...queues.steer.splice(0))
  state.after(paced(state, NEXT_INPUT_MS), () => {
    // Checked after the wait, because the chat may have gone or another run may have begun
    // meanwhile. The input is only taken off the queue when the chat is free; otherwise it stays
    // there.
    const isFree = chats(state).has(chat.record.id) && !activeRun(state, chat.record.id)
    const next = isFree ? queues['follow-up'].shift() : undefined
    if (!next) return
    const prompt = newInput(chat, next.text, { sender_user_id: next.created_by_user_id })
    startRun(state, chat, { invocationId: next.invocation_id, prompt })
  })
}

interface InputExtras {
  sender_user_id?: string
  attachments?: ChatAttachment[]
  skill_activation?: SkillActivation
}

/** A new user message for the end of the chat. */
export function newInput({ turns }: Chat, text: string, extras: InputExtras = {}): Turn {
  // The position is one above the highest so far: turns at 1, 1 and 2 give 3, and an empty chat
  // gives 1. `extras` come last, so given attachments replace the empty list.
  return {
    id: randomUUID(),
    turn_id: randomUUID(),
    turn_position: Math.max(0, ...turns.map(({ turn_position }) => turn_position)) + 1,
    role: 'user',
    timestamp: new Date().toISOString(),
    text,
    attachments: [],
    ...extras,
  }
}

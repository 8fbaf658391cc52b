import { isDeepStrictEqual } from 'node:util'
import type {
  ChatServerFrame,
  EditMessageFrame,
  MessageFrame,
  RetryMessageFrame,
  SkillActivation,
} from '@/store/chat/types'
import { Failure } from '../core/failure'
import { liveSlice, type State } from '../core/state'
import type { User } from '../world/accounts'
import type { Bot } from '../world/bots'
import { type Chat, chatOf, chats } from '../world/chats'
import { newSession, type Turn } from '../world/session'
import { publishActivity } from './activity'
import { checkAgentPrompt } from './agents/replies'
import { applyChoices } from './choices'
import { keepAttachment } from './media'
import { activeRun, type Run, type RunRequest } from './run'
import { skillNamed } from './skills'
import { newInput, startRun } from './start'
import { usableWorkdir } from './workdirs'

export type RunFrame = MessageFrame | RetryMessageFrame | EditMessageFrame

interface Invocation {
  frame: RunFrame
  answers: ChatServerFrame[]
  run?: Run
}

/** Every request for a run, keyed by user and invocation id, so that a repeated one is recognised. */
const invocations = liveSlice(() => new Map<string, Invocation>())

export const invocationOf = (state: State, user: User, id: string) =>
  invocations(state).get(`${user.id} ${id}`)

/** Starts a run or refuses it, and answers the frames that tell the sender. */
export function requestRun(state: State, bot: Bot, user: User, frame: RunFrame): ChatServerFrame[] {
  const { invocation_id } = frame
  const known = invocationOf(state, user, invocation_id)
  if (known) {
    return isSameRequest(known.frame, frame)
      ? known.answers
      : [
          {
            type: 'run_rejected',
            invocation_id,
            code: 'session_runtime.invocation_conflict',
            fault: 'client',
          },
        ]
  }
  const invocation: Invocation = { frame, answers: [] }
  invocations(state).set(`${user.id} ${invocation_id}`, invocation)
  try {
    admit(state, bot, user, invocation)
  } catch (error) {
    if (!(error instanceof Failure)) throw error
    invocation.answers.push(refusal(frame, error))
  }
  return invocation.answers
}

/** The session id is ignored: a repeated first message names the session that the first one made. */
const isSameRequest = (first: RunFrame, again: RunFrame) =>
  isDeepStrictEqual({ ...first, session_id: '' }, { ...again, session_id: '' })

function refusal({ invocation_id, ...frame }: RunFrame, { code, args, fault }: Failure): ChatServerFrame {
  if (code.startsWith('slash.')) {
    const composer_scope = 'composer_scope' in frame ? frame.composer_scope : undefined
    return { type: 'command_error', terminal: true, invocation_id, composer_scope, code, args }
  }
  const type = 'text' in frame && frame.text === 'refuse with error' ? 'error' : 'run_rejected'
  return { type, invocation_id, code, args, fault, request_id: invocation_id }
}

function admit(state: State, bot: Bot, user: User, invocation: Invocation) {
  const { frame, answers } = invocation
  const { invocation_id } = frame
  const isFirst = frame.type === 'message' && !frame.session_id
  if (frame.type === 'message') checkMessage(frame)
  const chat = isFirst ? newChat(state, bot, user, frame) : writableChat(state, bot, frame.session_id ?? '')
  const { record } = chat
  const request = requestOf(state, chat, frame)
  if (frame.type !== 'retry_message') request.prompt.sender_user_id = user.id
  applyChoices(state, bot, record, frame)

  if (isFirst) {
    chats(state).set(record.id, chat)
    publishActivity(state, bot.id, { type: 'session_created', session_id: record.id })
    answers.push({
      type: 'session_created',
      invocation_id,
      session_id: record.id,
      workdir_id: record.workdir_id,
    })
  }
  const run = startRun(state, chat, { ...request, invocationId: invocation_id })
  invocation.run = run
  const { turn_id, turn_position } = run.view
  const ids = { invocation_id, run_id: run.id, session_id: record.id }
  answers.push(
    { type: 'run_accepted', ...ids, turn_id, turn_position },
    { type: 'model_preference_settled', ...ids },
  )
}

function checkMessage({ text, attachments = [], requested_skills = [] }: MessageFrame) {
  if (!text.trim() && attachments.length + requested_skills.length === 0) {
    throw new Failure(400, 'chat.message_empty')
  }
  if (text === 'refuse') throw new Failure(422, 'hook.user_message_failed')
  if (text === 'refuse with error') throw new Failure(503, 'agent.chat_model_not_configured')
}

function newChat(state: State, bot: Bot, user: User, { workdir_id }: MessageFrame): Chat {
  if (workdir_id) usableWorkdir(state, bot, workdir_id)
  return { record: newSession(bot.id, user.id, { workdir_id }), turns: [] }
}

/** The session, when a message may be sent to it now. */
function writableChat(state: State, bot: Bot, sessionId: string): Chat {
  const chat = chatOf(state, bot, sessionId)
  const { type, channel_type } = chat.record
  if (type === 'schedule' || channel_type !== 'local') throw new Failure(403, 'http.forbidden')
  if (activeRun(state, sessionId)) throw new Failure(409, 'session_runtime.session_busy')
  return chat
}

function requestOf(state: State, chat: Chat, frame: RunFrame): Omit<RunRequest, 'invocationId'> {
  if (frame.type === 'message') return { prompt: inputOf(state, chat, frame) }

  if (chat.record.runtime_type !== 'model')
    throw new Failure(409, 'external_agent.turn_replacement_unsupported')
  const role = frame.type === 'edit_message' ? 'user' : 'assistant'
  const ofTurn = chat.turns.filter(({ turn_id }) => turn_id === frame.turn_id)
  const replaces = ofTurn.find((turn) => turn.role === role)
  const asked = ofTurn.find((turn) => turn.role === 'user')
  if (!replaces || !asked) throw new Failure(404, 'session_runtime.turn_not_found')
  const latest = chat.turns.findLast((turn) => turn.role !== 'system')
  if (latest?.turn_id !== frame.turn_id) throw new Failure(409, 'session_runtime.turn_not_latest')
  if (frame.type === 'retry_message') return { prompt: asked, replaces }
  if (!frame.text.trim()) throw new Failure(400, 'chat.message_empty')
  return { prompt: { ...newInput(chat, frame.text), turn_position: asked.turn_position }, replaces }
}

function inputOf(state: State, chat: Chat, frame: MessageFrame): Turn {
  const { text, attachments = [], requested_skills = [] } = frame
  const { bot_id, runtime_type } = chat.record
  checkAgentPrompt(state, chat, text)
  const files = attachments.map((file) => keepAttachment(state, bot_id, file))
  const activation = runtime_type === 'model' ? activatedSkills(text, requested_skills) : undefined
  return newInput(chat, text, { attachments: files, ...(activation && { skill_activation: activation }) })
}

/** `/release-notes for 4.2.1` activates a skill, as choosing it in the composer does. */
function activatedSkills(text: string, requested: { name: string }[]): SkillActivation | undefined {
  const [, typed, prompt = ''] = /^\/(\S+)\s*(.*)$/s.exec(text) ?? []
  const names = typed ? [typed] : requested.map(({ name }) => name)
  if (names.length === 0) return undefined
  return { skills: names.map(skillNamed), prompt: typed ? prompt : text }
}

/*
 * Checks the path from the state of a composer to the one thing its button does. Most cases start
 * from a shared idle state, change a few fields and look at the resolved action: first what is
 * meant, then the reason that blocks it. The later tests cover the parser for queue words, the
 * dispatch to handlers and the look of the button. No component is mounted, since all of this is
 * plain functions over plain data.
 */
import { describe, expect, it, vi } from 'vitest'
import {
  type ComposerAction,
  type ComposerActionInput,
  composerActionPresentation,
  dispatchComposerAction,
  parseSessionQueueCommand,
  resolveComposerAction,
} from './composer-action'

/**
 * A state in which nothing is typed and nothing stands in the way, so a reason found in a test
 * comes from the fields that test changed. The three commands cover the kinds that are treated
 * differently: "turn" goes out like a message, "operation" is refused during a reply, and "read"
 * is allowed then.
 */
const idle: ComposerActionInput = {
  text: '',
  hasFiles: false,
  hasSkills: false,
  localCommand: '',
  goalDraft: false,
  streaming: false,
  unacknowledged: false,
  awaitingFirstSend: false,
  stopping: false,
  queuePending: false,
  active: true,
  hasBot: true,
  hasSession: true,
  readOnly: false,
  loadingMessages: false,
  configPending: false,
  hasNoModel: false,
  modeUnavailable: false,
  modeChangeDisabled: false,
  agentUnavailable: false,
  runtimeCommands: [
    { name: 'review', kind: 'turn' },
    { name: 'compact', kind: 'operation' },
    { name: 'status', kind: 'read' },
  ],
  runtimeCommandsUnresolved: false,
  goalBlocked: false,
}
const resolve = (changes: Partial<ComposerActionInput>) => resolveComposerAction({ ...idle, ...changes })

describe('what is meant', () => {
  // Comparing the whole action also proves that none of these cases is blocked, as a blockedReason
  // would make it unequal. The order of the checks shows in the pairs: unacknowledged turns a
  // follow-up into a wait, and a client command wins over the queue while a reply is streaming.
  // "/review" is no goal despite goalDraft, because text with a leading slash never counts as one.
  it.each<[string, Partial<ComposerActionInput>, ComposerAction]>([
    ['nothing', {}, { kind: 'idle' }],
    ['blanks', { text: ' \n' }, { kind: 'idle' }],
    ['a stop', { streaming: true }, { kind: 'stop' }],
    ['a message', { text: ' Hello ' }, { kind: 'send', text: 'Hello', goal: false }],
    ['files alone', { hasFiles: true }, { kind: 'send', text: '', goal: false }],
    ['a goal', { text: 'Ship it', goalDraft: true }, { kind: 'send', text: 'Ship it', goal: true }],
    ['no goal', { text: '/review', goalDraft: true }, { kind: 'send', text: '/review', goal: false }],
    ['a wait', { text: 'Hello', awaitingFirstSend: true }, { kind: 'waiting' }],
    ['a wait for the stop', { text: 'Hello', streaming: true, stopping: true }, { kind: 'waiting' }],
    [
      'more for later',
      { text: 'And then?', streaming: true },
      { kind: 'enqueue', mode: 'follow-up', text: 'And then?' },
    ],
    [
      'a wait, before the last message has its answer',
      { text: 'And then?', streaming: true, unacknowledged: true },
      { kind: 'waiting' },
    ],
    [
      'more for now',
      { text: '/steer Use tabs', streaming: true },
      { kind: 'enqueue', mode: 'steer', text: 'Use tabs' },
    ],
    [
      'the queue, though nothing runs',
      { text: '/QUEUE  next' },
      { kind: 'enqueue', mode: 'follow-up', text: 'next' },
    ],
    [
      'a command of the client',
      { text: '/plan', localCommand: 'plan', streaming: true },
      { kind: 'local-command', id: 'plan', text: '/plan' },
    ],
    [
      'a command of the agent',
      { text: '/status now', streaming: true },
      { kind: 'runtime-command', command: { name: 'status', kind: 'read' } },
    ],
  ])('is %s', (_, changes, action) => {
    expect(resolve(changes)).toEqual(action)
  })
})

// Many rows set two obstacles at once to fix which is reported. Without a bot and read-only, the
// bot is named first; without a model and with an unavailable mode, the model is. "/review" during
// a reply becomes an enqueue intent, yet is refused as busy because it names a command of the
// agent. "/unknown" is refused the same way while the agent's list is unresolved, since it might
// be a command.
it.each<[Partial<ComposerActionInput>, string]>([
  [{ active: false, hasBot: false }, 'inactive'],
  [{ hasBot: false, readOnly: true }, 'chat.composer.selectBot'],
  [{ readOnly: true, streaming: true }, 'chat.readonlyHint'],
  [{ text: 'Hi', loadingMessages: true, hasNoModel: true }, 'common.loading'],
  [{ text: 'Hi', streaming: true, hasFiles: true }, 'chat.queue.textOnly'],
  [{ hasSkills: true, streaming: true }, 'chat.queue.textOnly'],
  [{ text: '/steer', streaming: true }, 'errors.queue_request_invalid'],
  [{ text: '/queue later', hasSession: false }, 'errors.queue_request_invalid'],
  [{ text: '/review', streaming: true }, 'errors.session_runtime.session_busy'],
  [{ text: 'Ship it', goalDraft: true, streaming: true }, 'errors.session_runtime.session_busy'],
  [
    { text: '/unknown', runtimeCommandsUnresolved: true, streaming: true },
    'errors.session_runtime.session_busy',
  ],
  [{ text: 'Hi', queuePending: true, streaming: true }, 'common.loading'],
  [{ text: 'Hi', queuePending: true }, 'common.loading'],
  [
    { text: '/goal', localCommand: 'goal', goalBlocked: true, hasFiles: true },
    'errors.runtime_control.goal_requires_default_mode',
  ],
  [{ text: '/plan', localCommand: 'plan', hasFiles: true }, 'chat.slash.attachmentsUnsupported'],
  [{ text: '/status', hasSkills: true }, 'errors.slash.skill_syntax_invalid'],
  [{ text: '/compact', streaming: true }, 'errors.session_runtime.session_busy'],
  [{ text: '/plan', localCommand: 'plan', modeChangeDisabled: true }, 'common.loading'],
  [{ text: '/GOAL ship it', hasFiles: true }, 'chat.goal.textOnly'],
  [{ text: 'Hi', configPending: 'mode', hasNoModel: true }, 'chat.composer.modeChanging'],
  [{ text: 'Hi', configPending: 'agent' }, 'common.loading'],
  [{ text: 'Hi', hasNoModel: true, modeUnavailable: true }, 'chat.composer.selectModel'],
  [{ text: 'Hi', modeUnavailable: true }, 'chat.runtimeModeModelUnavailable'],
  [{ text: '/newer', agentUnavailable: true }, 'agent-unavailable'],
])('%j is blocked: %s', (changes, reason) => {
  expect(resolve(changes).blockedReason).toBe(reason)
})

// Near misses of the rules above. Loading doesn't block a stop, and "/steer now" is known to be a
// queue word even before the agent's commands are listed. "/goals" is not "/goal", as a blank or
// the end must follow the word; "/new codex" passes for that reason, where "/newer" was blocked.
// "/model" is not among the client commands that change the mode.
it.each<Partial<ComposerActionInput>>([
  { streaming: true, loadingMessages: true },
  { text: '/steer now', streaming: true, runtimeCommandsUnresolved: true },
  { text: '/status', streaming: true },
  { text: '/goals', goalBlocked: true },
  { text: '/new', agentUnavailable: true },
  { text: '/new codex', agentUnavailable: true },
  { text: '/model', localCommand: 'model', modeChangeDisabled: true },
])('%j is not blocked', (changes) => {
  expect(resolve(changes).blockedReason).toBeUndefined()
})

// A bare "/Steer" is still a queue command, with empty text, so that it can be blocked as invalid
// instead of being sent as a message. Line breaks inside the text survive; only its ends are
// trimmed.
it.each([
  ['/Steer', { mode: 'steer', text: '' }],
  ['/queue one\ntwo ', { mode: 'follow-up', text: 'one\ntwo' }],
  ['/steering wheel', undefined],
  ['say /steer', undefined],
  ['/review now', undefined],
])('reads %j as a queue command', (text, command) => {
  expect(parseSessionQueueCommand(text, [{ name: 'review', kind: 'turn' }])).toEqual(command)
})

it('leaves a queue word to the agent that has a command of that very name', () => {
  const commands = [{ name: 'steer', kind: 'turn' }]
  expect(parseSessionQueueCommand('/steer left', commands)).toBeUndefined()
  // The agent's names are compared with the word as typed, so "/STEER" does not match its "steer"
  // and remains a queue word.
  expect(parseSessionQueueCommand('/STEER left', commands)).toEqual({ mode: 'steer', text: 'left' })
})

it('stops by the button alone, and does nothing that is blocked', async () => {
  const stop = vi.fn()
  const send = vi.fn()
  // Runs the state through both steps, as resolving alone never calls a handler.
  const press = (changes: Partial<ComposerActionInput>, source: 'button' | 'submit') =>
    dispatchComposerAction(resolve(changes), source, { stop, send })

  // Enter in an empty field during a reply resolves to a stop, but the source "submit" may not
  // carry it out. The second press comes from the button and is held back by the reason "inactive"
  // instead.
  await press({ streaming: true }, 'submit')
  await press({ streaming: true, active: false }, 'button')
  expect(stop).not.toHaveBeenCalled()
  await press({ streaming: true }, 'button')
  expect(stop).toHaveBeenCalledOnce()

  await press({ text: 'Hi', hasNoModel: true }, 'submit')
  // A wait has no blockedReason, so this covers the other way in which an action is disabled.
  await press({ text: 'Hi', awaitingFirstSend: true }, 'submit')
  expect(send).not.toHaveBeenCalled()
  await press({ text: 'Hi' }, 'submit')
  expect(send).toHaveBeenCalledWith({ kind: 'send', text: 'Hi', goal: false })
})

it('keeps the button from fading while a mode is saved', () => {
  const saving = composerActionPresentation(resolve({ text: 'Hi', configPending: 'mode' }))
  // Saving a mode disables the button without making it busy, so the send icon stays.
  expect(saving).toMatchObject({ visible: true, disabled: true, preserveOpacity: true, icon: 'send' })
  // Busy is reached in two ways: stopping gives the kind "waiting", while loading messages leaves
  // the kind "send" with the reason "common.loading".
  for (const state of [{ stopping: true }, { text: 'Hi', loadingMessages: true }])
    expect(composerActionPresentation(resolve(state))).toMatchObject({ busy: true, icon: 'busy' })
})

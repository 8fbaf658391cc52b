/*
 * Checks how typed slash commands are parsed and carried out, with mocks for the server call, the
 * bot choice and the runtime refresh but a working event registry. `openCommands` wires these
 * together; variables such as `target` and `usual` are reset before each test and can be changed
 * even after wiring, because the callbacks look them up when called. Draft requests are written to
 * `drafts` as plain strings, so a test compares bot, agent, mode and activation in one go. Some
 * tests start a command, change the bot or the user generation and then await it, to hit the
 * checks that follow an await.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { loadLocaleMessages } from '@/i18n/catalogs'
import { createGeneration } from '@/utils/generation'
import { createCommandEventRegistry } from './command-events'
import { createChatCommands, parseWebNewCommand, quickActionIDForSlash } from './commands'
import type { ChatTarget, ChatViewTargetInput, CommandEvent, ExternalAgentInput } from '../types'
import { UNBOUND_BOT_ID } from '../views/views'

beforeAll(async () => {
  await loadLocaleMessages('en')
})

const currentBotId = ref<string | null>('bot')
const generation = createGeneration()
/** The drafts that were asked for: "view", "view agent mode", ... */
let drafts: string[]
let target: Pick<ChatTarget, 'kind' | 'isExternalAgent'>
let selectBot: () => Promise<string | null>
/** The agent that answers the bot's new chats by default. */
let usual: ExternalAgentInput | undefined
const executeQuickAction = vi.fn<(...call: unknown[]) => Promise<CommandEvent>>()
const refreshACPRuntimeFor = vi.fn<() => Promise<undefined>>()

function openCommands() {
  const events = createCommandEventRegistry({ currentBotId, sessionId: ref(null) })
  const commands = createChatCommands({
    selection: { currentBotId },
    views: {
      isFocusedTarget: () => true,
      // The given fields win, so a target without a bot takes the selected one, and with none
      // selected the unbound id.
      normalizeTarget: (given) => ({
        viewId: 'view',
        sessionId: null,
        botId: currentBotId.value ?? UNBOUND_BOT_ID,
        ...given,
      }),
    },
    targets: { targetFor: () => target as ChatTarget },
    bots: { ensureBot: () => selectBot() },
    agents: {
      requestDraftView(given: ChatViewTargetInput, input: ExternalAgentInput | null, activate) {
        const { agentId, sessionMode, botAgentId } = input ?? {}
        drafts.push([given.botId, agentId, sessionMode, botAgentId, activate].filter(Boolean).join(' '))
      },
      drafts: { defaultAgentOf: () => usual },
      runtimeRegistry: { refreshACPRuntimeFor },
    },
    commandEvents: events,
    api: { executeQuickAction },
    userScopeGeneration: generation,
  })
  return { events, commands }
}

beforeEach(() => {
  currentBotId.value = 'bot'
  drafts = []
  target = { kind: 'draft-native', isExternalAgent: false }
  selectBot = async () => null
  usual = undefined
  executeQuickAction.mockReset().mockResolvedValue({ type: 'command_result' })
  // Rejects by default, so a command that still ends as handled shows that the failed refresh was
  // swallowed.
  refreshACPRuntimeFor.mockReset().mockRejectedValue(new Error('ignored'))
})

// Options are dropped before the words are read, and agent and mode are lowercased; the command
// itself has to match exactly, so `/New` is none.
it.each([
  ['/new', '/'],
  [' /new codex ', '/codex'],
  ['/new DISCUSS Codex', 'discuss/codex'],
  ['/new --fast chat', 'chat/'],
  ['/New', undefined],
  ['/newcodex', undefined],
])('reads %j', (text, meant) => {
  const command = parseWebNewCommand(text)
  expect(command && `${command.mode}/${command.agentId}`).toBe(meant)
})

// Here case does not matter for the command. `/help` takes no argument, `/skill` none but `list`,
// and what follows `list` is ignored.
it.each([
  ['/HELP', 'help'],
  ['/help me', ''],
  ['/skill', 'skill.list'],
  ['/skill LIST all', 'skill.list'],
  ['/skill tides', ''],
  ['/Permission plan', 'permission'],
  ['/models', ''],
])('takes %j for %j', (text, action) => expect(quickActionIDForSlash(text)).toBe(action))

describe('/new', () => {
  const bound = { botId: 'bot', viewId: 'view', sessionId: null }
  const run = (text: string, given: ChatViewTargetInput = bound) =>
    openCommands().commands.handleWebNewCommand(text, undefined, given)

  it.each([
    ['/new', 'bot true'],
    ['/new chat', 'bot true'],
    ['/new codex', 'bot codex chat own true'],
    ['/new discuss codex', 'bot codex discuss own true'],
  ])('%s asks for a draft', async (text, draft) => {
    // The default agent matches `codex`, so its `own` id goes into the draft; the plain drafts ask
    // for no agent and leave it out.
    usual = { agentId: 'codex', botAgentId: 'own' }
    expect(await run(text)).toEqual({ kind: 'handled' })
    expect(drafts).toEqual([draft])
  })

  it.each([
    ['/new discuss', 'Discuss External Agent sessions require an agent, for example /new discuss codex'],
    [
      '/new Nobody',
      'Unknown agent "nobody" — use one of /new codex, /new claude-code, /new grok-build, or pick an agent from the composer',
    ],
  ])('%s says what is missing', async (text, message) => {
    expect(await run(text)).toEqual({ kind: 'error', message })
    expect(drafts).toEqual([])
  })

  it('takes no files', async () => {
    const file = { type: 'file' as const, base64: '', mime: '', name: '' }
    const { commands } = openCommands()
    expect(await commands.handleWebNewCommand('/new', [file], bound)).toMatchObject({ kind: 'error' })
    // Parsing comes before the check for files, so another command is passed on rather than
    // refused.
    expect(await commands.handleWebNewCommand('/help', [file], bound)).toEqual({ kind: 'none' })
  })

  it('finds a bot for a chat that has none', async () => {
    const unbound = { ...bound, botId: UNBOUND_BOT_ID }
    currentBotId.value = null
    expect(await run('/new codex', unbound)).toEqual({ kind: 'error', message: 'Bot not ready' })
    // The choice also has to change the selected bot, since the command gives up when the bot it
    // got is not the selected one.
    selectBot = async () => (currentBotId.value = 'found')
    // The default is another agent this time, so its `other` id must not reach the draft for
    // `codex`.
    usual = { agentId: 'grok-build', botAgentId: 'other' }
    await run('/new codex', unbound)
    expect(drafts).toEqual(['found codex chat true'])
  })

  it('is dropped when another bot or a sign-out overtakes it', async () => {
    const { commands } = openCommands()
    for (const moveOn of [() => (currentBotId.value = 'other'), () => generation.advance()]) {
      currentBotId.value = 'bot'
      // Not awaited yet: the command has noted its user by now but still waits for the bot, so
      // `moveOn` takes effect before the checks.
      const late = commands.handleWebNewCommand('/new codex', undefined, bound)
      moveOn()
      expect(await late).toEqual({ kind: 'handled' })
    }
    expect(drafts).toEqual([])
  })
})

describe('a quick action', () => {
  const session = { botId: 'bot', sessionId: 'a' }

  it('runs with what the server needs to know', async () => {
    // An external agent in an existing session is the combination for which skill activation is
    // turned off.
    target = { kind: 'session', isExternalAgent: true }
    const { commands, events } = openCommands()
    const outcome = await commands.handleWebSlashCommand(
      ' /Permission  plan mode ',
      false,
      'bot:tab',
      session,
    )
    expect(outcome).toEqual({ kind: 'handled' })
    expect(executeQuickAction).toHaveBeenCalledWith('bot', 'permission', {
      invocationId: expect.any(String),
      composerScope: 'bot:tab',
      sessionId: 'a',
      skillActivationAllowed: false,
      modeId: 'plan mode',
    })
    expect(refreshACPRuntimeFor).toHaveBeenCalledWith('bot', 'a')
    expect(events.commandEventForScope(session)).toMatchObject({ composer_scope: 'bot:tab' })
  })

  // One row for each way out: no slash, a slash word without an action, and requested skills
  // beside a valid command.
  it.each([
    ['words that are no command', 'help', false],
    ['a skill', '/tides', false],
    ['a command with skills', '/help', true],
  ])('is not %s', async (_name, text, hasSkills) => {
    const { commands } = openCommands()
    expect(await commands.handleWebSlashCommand(text, hasSkills)).toEqual({ kind: 'none' })
    expect(executeQuickAction).not.toHaveBeenCalled()
  })

  it('needs a bot', async () => {
    currentBotId.value = null
    const { commands } = openCommands()
    expect(await commands.handleWebSlashCommand('/help')).toEqual({
      kind: 'error',
      message: 'Bot not selected',
    })
  })

  it('shows the text of a refusal, never the raw one', async () => {
    const refusal = { type: 'command_error' as const, message: 'raw', request_id: 'r' }
    const { commands, events } = openCommands()
    executeQuickAction.mockResolvedValueOnce({ ...refusal, code: 'slash.permission_denied' })
    expect(await commands.handleWebSlashCommand('/help')).toMatchObject({
      kind: 'error',
      message: 'You do not have permission to use this command.',
      requestId: 'r',
    })
    // An unknown code gets the general wording for the user, while the stored event keeps the code
    // as it came.
    executeQuickAction.mockResolvedValueOnce({ ...refusal, code: 'slash.unheard_of' })
    expect(await commands.handleWebSlashCommand('/help')).toMatchObject({ message: 'Slash command failed.' })
    expect(events.commandEventForScope()).toMatchObject({ code: 'slash.unheard_of' })
  })

  it('shows a failure, unless somebody else is there by now', async () => {
    const { commands, events } = openCommands()
    executeQuickAction.mockRejectedValue({ request_id: 'r' })
    expect(await commands.handleWebSlashCommand('/help')).toMatchObject({ kind: 'error', requestId: 'r' })
    expect(events.commandEventForScope()).toMatchObject({ code: 'generic', request_id: 'r' })
    // The failure above left an event that would hide whether the late answers store one.
    events.resetCommandEvents()
    for (let times = 0; times < 2; times++) {
      const late = commands.handleWebSlashCommand('/help')
      generation.advance()
      expect([await late, events.commandEventForScope()]).toEqual([{ kind: 'handled' }, undefined])
      // The first round ends in a rejection, the second in a result, so both the failure path and
      // the success path are overtaken once.
      executeQuickAction.mockResolvedValue({ type: 'command_result' })
    }
  })
})

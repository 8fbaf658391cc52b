/*
 * Keeps one command outcome per place, a place being a session or, without one, a composer of a
 * bot. Apart from a reset, writes go through `store` or `clear`, which derive the key with
 * `commandEventKey` and put a new map into `commandEvents`, so that readers of the ref are
 * notified. Lookups derive their key in the same way, and with no scope given they follow the
 * current selection. Provisional events carry an invocation id by which a late answer recognises
 * whether its place is still its own.
 */
import { type ShallowRef, shallowRef } from 'vue'
import { apiErrorCorrelation } from '@/lib/api-error'
import { createInvocationId } from '../ids'
import type { ChatSelection, CommandEvent, CommandScope } from '../types'

export type CommandEventRegistryDeps = Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>

/** The latest command outcome of every place in which a command can be typed. */
export interface CommandEventRegistry {
  readonly commandEvents: Readonly<ShallowRef<ReadonlyMap<string, CommandEvent>>>
  currentCommandScope: (composerScope?: string) => CommandScope
  commandEventKey: (scope: CommandScope) => string
  commandEventForScope: (scope?: CommandScope) => CommandEvent | undefined
  rememberCommandEvent: (event: CommandEvent | null | undefined, scope?: CommandScope) => void
  /** Shows a provisional event. The returned function replaces it with the answer, unless another took its place. */
  beginCommandEvent: (event: CommandEvent, scope: CommandScope) => (result?: CommandEvent | null) => void
  showCommandError: (code: string, message: string, scope?: CommandScope, cause?: unknown) => void
  clearCommandEvent: (scope?: CommandScope) => void
  rescopeSessionCommandEventToComposer: (botId: string, sessionId: string) => string
  resetCommandEvents: () => void
}

const DEFAULT_COMPOSER_SCOPE = 'chat'

/**
 * The composer scope plays no part once bot and session are known: bot `bot`, session `a` and
 * composer `bot:tab` give `session:bot:a`, without the session `composer:bot:bot:tab`.
 */
function commandEventKey({ botId, sessionId, composerScope }: CommandScope): string {
  if (botId && sessionId) return `session:${botId}:${sessionId}`
  return `composer:${botId ?? ''}:${composerScope || DEFAULT_COMPOSER_SCOPE}`
}

const scopeOf = (event: CommandEvent): CommandScope => ({
  botId: event.bot_id,
  sessionId: event.session_id,
  composerScope: event.composer_scope,
})

export function createCommandEventRegistry(deps: CommandEventRegistryDeps): CommandEventRegistry {
  const commandEvents = shallowRef<ReadonlyMap<string, CommandEvent>>(new Map())

  // Edits a copy, since a shallow ref reacts to a new value and not to changes inside the map it
  // holds.
  function change(edit: (events: Map<string, CommandEvent>) => void) {
    const events = new Map(commandEvents.value)
    edit(events)
    commandEvents.value = events
  }
  const clear = (scope: CommandScope) => change((events) => events.delete(commandEventKey(scope)))
  const store = (event: CommandEvent) =>
    change((events) => events.set(commandEventKey(scopeOf(event)), event))

  const currentCommandScope = (composerScope = DEFAULT_COMPOSER_SCOPE): CommandScope => ({
    botId: deps.currentBotId.value || undefined,
    sessionId: deps.sessionId.value || undefined,
    composerScope,
  })

  const commandEventForScope = (scope = currentCommandScope()) =>
    commandEvents.value.get(commandEventKey(scope))

  function rememberCommandEvent(event: CommandEvent | null | undefined, scope: CommandScope = {}) {
    // No event means that the place is emptied, which is how an answer without a result removes
    // the provisional one.
    if (!event) return clear(scope)
    // Session and composer of the event count before those of the scope, but the scope knows the bot.
    store({
      ...event,
      bot_id: scope.botId || event.bot_id,
      session_id: event.session_id || scope.sessionId || undefined,
      composer_scope: event.composer_scope || scope.composerScope || DEFAULT_COMPOSER_SCOPE,
    })
  }

  return {
    commandEvents,
    currentCommandScope,
    commandEventKey,
    commandEventForScope,
    rememberCommandEvent,

    beginCommandEvent(event, scope) {
      // Copied so that the place stays the same if the caller changes its scope object before the
      // answer comes.
      const place = { ...scope }
      const invocation_id = createInvocationId()
      rememberCommandEvent({ ...event, invocation_id }, place)
      return (result) => {
        // Fails both when a newer event sits here and when the place was cleared, so a late answer
        // cannot bring back what was dismissed.
        if (commandEventForScope(place)?.invocation_id !== invocation_id) return
        rememberCommandEvent(result && { ...result, invocation_id }, place)
      }
    },

    showCommandError(code, message, scope = currentCommandScope(), cause) {
      const { requestId, traceId } = apiErrorCorrelation(cause)
      const event: CommandEvent = {
        type: 'command_error',
        invocation_id: createInvocationId(),
        composer_scope: scope.composerScope,
        terminal: true,
        code,
        message,
        request_id: requestId,
        trace_id: traceId,
      }
      rememberCommandEvent(event, scope)
    },

    clearCommandEvent: (scope = currentCommandScope()) => clear(scope),

    rescopeSessionCommandEventToComposer(botId, sessionId) {
      const scope = { botId, sessionId }
      const event = sessionId ? commandEventForScope(scope) : undefined
      if (!event) return ''
      // Cleared under the session key first; without its `session_id` the event is then filed
      // under the composer key, replacing what was there.
      clear(scope)
      store({ ...event, session_id: undefined })
      return event.composer_scope ?? ''
    },

    resetCommandEvents() {
      commandEvents.value = new Map()
    },
  }
}

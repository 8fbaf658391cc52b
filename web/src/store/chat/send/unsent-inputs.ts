/**
 * Holds every text from the moment it leaves its composer until the server has it or a composer has it back, in memory
 * and on the device. Sends nothing by itself.
 */
import { shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { keepValue, keptValues } from '@/utils/kept-values'
import { readLargeValue, writeLargeValue } from '@/utils/large-values'
import { asList, isRecord } from '@/utils/records'
import { openWindowIds, windowId } from '@/utils/window-identity'
import { nextId } from '../ids'
import type { AgentChoice, ChatViewTarget, OutgoingAttachment, RequestedSkill } from '../types'

const INPUTS = 'chat-unsent-input:'

export interface UnsentInput {
  /** The id of the request that carries it. */
  id: string
  botId: string
  /** Empty for the first message of a new chat. */
  sessionId: string
  composerScope: string
  writtenAt: number
  restoreInput: string
  restoreAttachments?: OutgoingAttachment[]
  restoreRequestedSkills?: RequestedSkill[]
  /** Who was to answer in a new chat; null for the bot itself. */
  restoreAgent?: AgentChoice
  /** Set for a text that was queued: submitted again under the same id, it is stored only once. */
  queueKey?: string
  /** The request has left the window, so the server may have it. */
  wasTransmitted?: boolean
  /** It was being written when its form closed. The next Enter was meant for that form. */
  isHalfWritten?: boolean
  /** Missing while the input is on its way. Once it is back: why, or empty if its person has stopped it. */
  error?: string
  errorCode?: string
  requestId?: string
  traceId?: string
}

export type ReturnedInput = UnsentInput & { error: string }
export type ReturnReason = Pick<ReturnedInput, 'error' | 'errorCode' | 'requestId' | 'traceId' | 'queueKey'>

export interface StoredInput extends Omit<UnsentInput, 'restoreAttachments'> {
  windowId: string
  hasAttachments: boolean
}

/** The storage that all windows of a browser profile share. */
export interface InputDevice {
  windowId: () => string
  openWindowIds: () => Promise<ReadonlySet<string>>
  read: () => unknown[]
  /** Stores the input; without one, removes what is stored under the id. */
  write: (id: string, input?: StoredInput) => void
  readAttachments: (id: string) => Promise<unknown>
  writeAttachments: (id: string, attachments: OutgoingAttachment[] | undefined) => Promise<unknown>
}

export const browserInputDevice: InputDevice = {
  windowId,
  openWindowIds,
  read: () => keptValues(INPUTS),
  write: (id, input) => keepValue(INPUTS + id, input),
  readAttachments: readLargeValue,
  writeAttachments: writeLargeValue,
}

const TEXT_FIELDS = ['id', 'windowId', 'botId', 'sessionId', 'composerScope', 'restoreInput']

const isStoredInput = (value: unknown): value is StoredInput =>
  isRecord(value) && TEXT_FIELDS.every((field) => typeof value[field] === 'string')

const isBack = (input: UnsentInput): input is ReturnedInput => input.error !== undefined

export interface UnsentInputsDeps {
  device: InputDevice
  /** The tab that wrote the input is open, and still shows its chat. */
  isWriterOpen: (input: UnsentInput) => boolean
  /** The text for a request that got no answer. */
  unansweredMessage: (wasTransmitted: boolean) => string
}

export type UnsentInputs = ReturnType<typeof createUnsentInputs>

export function createUnsentInputs({ device, isWriterOpen, unansweredMessage }: UnsentInputsDeps) {
  /** In the order of writing. */
  const inputs = shallowRef<readonly UnsentInput[]>([])
  /** Ids of chats that a new chat has replaced. */
  const replacedSessions = new Set<string>()
  const user = createGeneration()

  const stored = () => device.read().filter(isStoredInput)
  const findStored = (id: string) => stored().find((input) => input.id === id)
  const find = (id: string) => inputs.value.find((input) => input.id === id)

  function hold(added: readonly UnsentInput[]) {
    const others = inputs.value.filter(({ id }) => !added.some((input) => input.id === id))
    inputs.value = [...others, ...added].sort((a, b) => a.writtenAt - b.writtenAt)
  }

  function save(input: UnsentInput) {
    const { restoreAttachments = [], ...rest } = input
    const hasAttachments = restoreAttachments.length > 0
    const isNew = !findStored(input.id)
    device.write(input.id, { ...rest, windowId: device.windowId(), hasAttachments })
    if (hasAttachments && isNew) void device.writeAttachments(input.id, restoreAttachments)
    hold([input])
  }

  /** Forgets an input: a composer has it back, or its chat was deleted. */
  function take(id: string) {
    inputs.value = inputs.value.filter((input) => input.id !== id)
    const removed = findStored(id)
    if (!removed) return
    device.write(id)
    if (removed.hasAttachments) void device.writeAttachments(id, undefined)
  }

  /** Adds an input that is back. With the id of one that is on its way, it replaces that. */
  function remember({
    id = nextId(),
    writtenAt = Date.now(),
    ...input
  }: Omit<ReturnedInput, 'id' | 'writtenAt'> & Partial<Pick<UnsentInput, 'id' | 'writtenAt'>>) {
    const sessionId = replacedSessions.has(input.sessionId) ? '' : input.sessionId
    save({ ...input, id, writtenAt, sessionId })
  }

  const returned = (input: UnsentInput): ReturnedInput => ({
    ...input,
    error: input.error ?? unansweredMessage(!!input.wasTransmitted),
  })

  const ofSession = (botId: string, sessionId: string) =>
    inputs.value.filter((input) => input.botId === botId && input.sessionId === sessionId)

  return {
    /** Keeps the input of a request that is about to be made. */
    keep: (input: Omit<UnsentInput, 'writtenAt'>) => save({ ...input, writtenAt: Date.now() }),
    markTransmitted(id: string) {
      const input = find(id)
      if (input && !input.wasTransmitted) save({ ...input, wasTransmitted: true })
    },
    /** The server has the input, also when one has changed team since. One that is back already stays so. */
    release(id: string) {
      const input = find(id) ?? findStored(id)
      if (input && !isBack(input)) take(id)
    },
    /** Ends the way of an input; without a reason, it got no answer. */
    giveBack(id: string, reason?: ReturnReason) {
      const input = find(id)
      if (input && !isBack(input)) remember({ ...returned(input), ...reason })
    },
    remember,
    take,

    /** Reads from the device what closed windows and earlier pages left there. */
    async recover() {
      const isCurrent = user.begin()
      // List the inputs before the windows: an input written in between may come from a window opened in between.
      const unknown = stored().filter(({ id }) => !find(id))
      if (unknown.length === 0) return
      const open = await device.openWindowIds()
      const isLeft = (input: StoredInput) => input.windowId === device.windowId() || !open.has(input.windowId)
      const left = await Promise.all(
        unknown.filter(isLeft).map(async (input) => {
          const attachments = input.hasAttachments ? asList(await device.readAttachments(input.id)) : []
          return returned({ ...input, restoreAttachments: attachments as OutgoingAttachment[] })
        }),
      )
      const added = left.filter(({ id }) => !find(id) && findStored(id))
      if (!isCurrent() || added.length === 0) return
      hold(added)
    },

    /** The inputs that wait for a composer that shows this chat, in the order of writing. */
    waitingFor: ({ botId, sessionId }: ChatViewTarget, composerScope: string) =>
      ofSession(botId, sessionId ?? '')
        .filter(isBack)
        .filter((input) => input.composerScope === composerScope || !isWriterOpen(input))
        // Another window may have taken what a closed one had left.
        .filter(({ id }) => findStored(id)),

    /** Whether something that this composer has sent is on its way, or waits to come back. */
    hasFrom: (composerScope: string) => inputs.value.some((input) => input.composerScope === composerScope),

    /** Drops the inputs of a chat that the user has deleted. */
    releaseSession(botId: string, sessionId: string) {
      for (const { id } of ofSession(botId, sessionId)) take(id)
    },
    /** Moves the inputs of a chat that is gone to the new chat in its place. */
    moveToNewChat(botId: string, sessionId: string) {
      replacedSessions.add(sessionId)
      for (const input of ofSession(botId, sessionId).filter(isBack)) remember(input)
    },
    /** Forgets what is in memory. The device's copies go at a sign-out, and stay over a change of team. */
    reset() {
      user.advance()
      replacedSessions.clear()
      inputs.value = []
    },
  }
}

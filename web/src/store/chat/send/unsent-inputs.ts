/** What was written and is not known to be on the server, kept on the device so that it outlives the page. */
import { keepValue, keptValues } from '@/utils/kept-values'
import { readLargeValue, writeLargeValue } from '@/utils/large-values'
import { asList, isRecord, parseJson } from '@/utils/records'
import { safeLocalGet, safeLocalRemove } from '@/utils/safe-storage'
import { openWindowIds, windowId } from '@/utils/window-identity'
import type { OutgoingAttachment, RequestedSkill } from '../types'

const INPUTS = 'chat-unsent-input:'
/** Earlier versions stored all inputs here, as one list. */
const FORMER_KEY = 'chat-unsent-inputs'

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
  /** Set for a text that was queued: submitted again under the same id, it is stored only once. */
  queueKey?: string
  /** The request has left the window, so the server may have it. */
  wasTransmitted?: boolean
  /** Set once the request has failed. */
  error?: string
}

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
  read() {
    const former = safeLocalGet(FORMER_KEY)
    if (former !== null) {
      for (const input of asList(parseJson(former)).filter(isStoredInput)) keepValue(INPUTS + input.id, input)
      safeLocalRemove(FORMER_KEY)
    }
    return keptValues(INPUTS)
  },
  write: (id, input) => keepValue(INPUTS + id, input),
  readAttachments: readLargeValue,
  writeAttachments: writeLargeValue,
}

const TEXT_FIELDS = ['id', 'windowId', 'botId', 'sessionId', 'composerScope', 'restoreInput']

const isStoredInput = (value: unknown): value is StoredInput =>
  isRecord(value) && TEXT_FIELDS.every((field) => typeof value[field] === 'string')

export type UnsentInputs = ReturnType<typeof createUnsentInputs>

export function createUnsentInputs(device: InputDevice) {
  const stored = () => device.read().filter(isStoredInput)
  const find = (id: string) => stored().find((input) => input.id === id)

  async function withAttachments({ hasAttachments, ...input }: StoredInput): Promise<UnsentInput> {
    const attachments = hasAttachments ? await device.readAttachments(input.id) : undefined
    return { ...input, restoreAttachments: Array.isArray(attachments) ? attachments : undefined }
  }

  return {
    has: (id: string) => find(id) !== undefined,

    save({ restoreAttachments = [], ...input }: UnsentInput) {
      const isNew = !find(input.id)
      const hasAttachments = restoreAttachments.length > 0
      device.write(input.id, { ...input, windowId: device.windowId(), hasAttachments })
      if (hasAttachments && isNew) void device.writeAttachments(input.id, restoreAttachments)
    },

    remove(id: string) {
      const removed = find(id)
      if (!removed) return
      device.write(id)
      if (removed.hasAttachments) void device.writeAttachments(id, undefined)
    },

    /** The inputs of closed windows and of this window's earlier pages. `isKnown` names those that this page holds. */
    async leftBehind(isKnown: (id: string) => boolean): Promise<UnsentInput[]> {
      // List the inputs before the windows: an input written in between may come from a window opened in between.
      const unknown = stored().filter(({ id }) => !isKnown(id))
      if (unknown.length === 0) return []
      const open = await device.openWindowIds()
      const isLeft = (input: StoredInput) => input.windowId === device.windowId() || !open.has(input.windowId)
      return Promise.all(unknown.filter(isLeft).map(withAttachments))
    },
  }
}

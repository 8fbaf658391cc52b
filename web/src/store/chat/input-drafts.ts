/** The unsent texts of all composers of a browser profile. Each names its window, since tab numbers repeat. */
import { keptForThisWindow } from '@/utils/kept-by-window'
import { keepValue, readKeptValue } from '@/utils/kept-values'
import { asRecord, asText } from '@/utils/records'
import { windowId } from '@/utils/window-identity'

const DRAFTS = 'chat-input-draft:'

/** A composer, and the chat that it shows. */
export interface DraftPlace {
  key: string
  botId: string
  sessionId: string
}

export interface Draft extends DraftPlace {
  windowId: string
  text: string
}

const nameOf = ({ windowId, key }: Pick<Draft, 'windowId' | 'key'>) => `${DRAFTS}${windowId}:${key}`

const keep = (draft: Draft) => keepValue(nameOf(draft), draft.text ? draft : undefined)

export const readInputDraft = (key: string) =>
  asText(asRecord(readKeptValue(nameOf({ windowId: windowId(), key }))).text)

export function saveInputDraft(place: DraftPlace, text: string) {
  if (place.key) keep({ ...place, windowId: windowId(), text })
}

/** The drafts that closed windows and other tabs of this one have in this chat, the one of the same tab first. */
export async function leftDrafts({ key, botId, sessionId }: DraftPlace): Promise<Draft[]> {
  const own = nameOf({ windowId: windowId(), key })
  const left = await keptForThisWindow<Draft>(
    DRAFTS,
    (draft) => nameOf(draft) !== own && draft.botId === botId && draft.sessionId === sessionId,
  )
  return left.sort((a, b) => Number(b.key === key) - Number(a.key === key))
}

export const removeDraft = (draft: Draft) => keepValue(nameOf(draft), undefined)

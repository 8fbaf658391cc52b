/** The unsent texts of all composers of a browser profile. Each names its window, since tab numbers repeat. */
import { keptForThisWindow } from '@/utils/kept-by-window'
import { keepValue, readKeptValue } from '@/utils/kept-values'
import { asRecord, asText, parseJson } from '@/utils/records'
import { safeLocalGet, safeLocalRemove } from '@/utils/safe-storage'
import { windowId } from '@/utils/window-identity'

const DRAFTS = 'chat-input-draft:'
/** The keys of former versions: one record with the texts of all composers, one with their windows and chats. */
const FORMER_DRAFTS_KEY = 'chat-input-drafts'
const FORMER_OWNERS_KEY = 'chat-input-draft-owners'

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

function takeOverFormerDrafts() {
  const texts = parseJson(safeLocalGet(FORMER_DRAFTS_KEY))
  const owners = asRecord(parseJson(safeLocalGet(FORMER_OWNERS_KEY)))
  for (const [member, text] of Object.entries(asRecord(texts))) {
    const owner = asRecord(owners[member])
    keep({
      key: asText(owner.key) || member,
      botId: asText(owner.botId),
      sessionId: asText(owner.sessionId),
      // A draft without a window belongs to the first window that asks for it.
      windowId: asText(owner.windowId) || windowId(),
      text: asText(text),
    })
  }
  safeLocalRemove(FORMER_DRAFTS_KEY)
  safeLocalRemove(FORMER_OWNERS_KEY)
}

const ownText = (key: string) => asText(asRecord(readKeptValue(nameOf({ windowId: windowId(), key }))).text)

export function readInputDraft(key: string) {
  if (safeLocalGet(FORMER_DRAFTS_KEY) !== null) takeOverFormerDrafts()
  return ownText(key)
}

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

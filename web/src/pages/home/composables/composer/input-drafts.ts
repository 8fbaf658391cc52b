/**
 * The unsent texts of all composers of a browser profile. Windows number their tabs alike, so a second record says
 * which window wrote each draft, and in which chat.
 */
import { asRecord, asText, isSameJson, type OpenRecord, parseJson } from '@/utils/records'
import { safeLocalGet, safeLocalRemove, safeLocalSet } from '@/utils/safe-storage'
import { openWindowIds, windowId } from '@/utils/window-identity'

const DRAFTS_KEY = 'chat-input-drafts'
const OWNERS_KEY = 'chat-input-draft-owners'

/** A composer, and the chat that it shows. */
export interface DraftPlace {
  key: string
  botId: string
  sessionId: string
}

/** Read anew each time: other panes and windows write the same records. */
function readRecord(storageKey: string): OpenRecord {
  return asRecord(parseJson(safeLocalGet(storageKey)))
}

function writeMember(storageKey: string, member: string, value: unknown) {
  const record = readRecord(storageKey)
  if (isSameJson(record[member], value)) return
  if (value === undefined) delete record[member]
  else record[member] = value
  if (Object.keys(record).length > 0) safeLocalSet(storageKey, JSON.stringify(record))
  else safeLocalRemove(storageKey)
}

function storedDrafts() {
  const owners = readRecord(OWNERS_KEY)
  return Object.entries(readRecord(DRAFTS_KEY)).map(([member, text]) => {
    // A draft from before there were owners belongs to the first window that asks for it.
    const owner = owners[member] ? asRecord(owners[member]) : { key: member, windowId: windowId() }
    return { member, text: asText(text), owner }
  })
}

const ownDraft = (key: string) =>
  storedDrafts().find(({ owner }) => owner.key === key && owner.windowId === windowId())

function removeMember(member: string) {
  writeMember(DRAFTS_KEY, member, undefined)
  writeMember(OWNERS_KEY, member, undefined)
}

export const readInputDraft = (key: string) => ownDraft(key)?.text ?? ''

export function saveInputDraft(place: DraftPlace, text: string) {
  const { key } = place
  if (!key) return
  const own = ownDraft(key)?.member
  if (!text) {
    if (own) removeMember(own)
    return
  }
  const member = own ?? (key in readRecord(DRAFTS_KEY) ? `${key}@${windowId()}` : key)
  writeMember(OWNERS_KEY, member, { ...place, windowId: windowId() })
  writeMember(DRAFTS_KEY, member, text)
}

/** Removes the draft of a text that has gone elsewhere, unless it was changed since. */
export function discardInputDraft(key: string, text: string) {
  const own = ownDraft(key)
  if (own?.text.trim() === text.trim()) removeMember(own.member)
}

/**
 * Offers the drafts that closed windows left in this chat, the one of the same tab first, until `take` accepts one.
 * That one is removed.
 */
export async function offerLeftDrafts(
  place: DraftPlace,
  take: (text: string, isSameTab: boolean) => boolean,
) {
  const ofOthers = () =>
    storedDrafts().filter(
      ({ owner }) =>
        owner.windowId !== windowId() && owner.botId === place.botId && owner.sessionId === place.sessionId,
    )
  if (ofOthers().length === 0) return
  const open = await openWindowIds()
  const left = ofOthers()
    .filter(({ owner }) => !open.has(asText(owner.windowId)))
    .map((draft) => ({ ...draft, isSameTab: draft.owner.key === place.key }))
    .sort((a, b) => Number(b.isSameTab) - Number(a.isSameTab))
  const taken = left.find(({ text, isSameTab }) => take(text, isSameTab))
  if (taken) removeMember(taken.member)
}

/** The unsent texts of all composers of a browser profile. Each names its window, since tab numbers repeat. */
import { keptForThisWindow } from '@/utils/kept-by-window'
import { keepValue, readKeptValue } from '@/utils/kept-values'
import { windowId } from '@/utils/window-identity'
import type { AgentChoice } from './types'

const DRAFTS = 'chat-input-draft:'

/** A composer, and the chat that it shows. */
export interface DraftPlace {
  key: string
  botId: string
  sessionId: string
}

/** A text, and who was chosen to answer it if it begins a new chat. */
export interface WrittenInput {
  text: string
  agent?: AgentChoice
}

export interface Draft extends DraftPlace, WrittenInput {
  windowId: string
}

const nameOf = ({ windowId, key }: Pick<Draft, 'windowId' | 'key'>) => `${DRAFTS}${windowId}:${key}`

const keep = (draft: Draft) => keepValue(nameOf(draft), draft.text ? draft : undefined)

export const readInputDraft = (key: string): WrittenInput =>
  (readKeptValue(nameOf({ windowId: windowId(), key })) as Draft | undefined) ?? { text: '' }

export function saveInputDraft({ key, botId, sessionId }: DraftPlace, { text, agent }: WrittenInput) {
  if (key) keep({ key, botId, sessionId, windowId: windowId(), text, agent })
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

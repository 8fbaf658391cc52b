/**
 * What was chosen for the next message of each composer, so that it comes back with the text after a reload or a
 * restart. Windows number their tabs alike, so each record names its window.
 */
import type { Draft } from '@/store/chat/input-drafts'
import type { ExternalAgentInput, WorkspaceTargetSummary } from '@/store/chat/types'
import { asRecord, asText, isSameJson, parseJson } from '@/utils/records'
import { storeLocal } from '@/utils/kept-storage'
import { safeLocalGet } from '@/utils/safe-storage'
import { openWindowIds, windowId } from '@/utils/window-identity'

const CHOICES_KEY = 'chat-composer-choices'

export interface ComposerChoices {
  /** Empty for a new chat. */
  sessionId: string
  /** Null for the bot itself; undefined while the user has not chosen. */
  agent?: ExternalAgentInput | null
  /** Only for a new chat that the bot itself answers. */
  model?: { id: string; effort: string }
  computer?: WorkspaceTargetSummary
  /** The names of the attached files. */
  files?: readonly string[]
  /** Where their content is stored. */
  filesKey?: string
}

interface KeptChoices extends ComposerChoices {
  scope: string
  windowId: string
}

function readAll(): KeptChoices[] {
  const stored = parseJson(safeLocalGet(CHOICES_KEY))
  const all = Array.isArray(stored) ? stored.map(asRecord) : []
  return all.filter((kept) => asText(kept.scope) && asText(kept.windowId)) as unknown as KeptChoices[]
}

const writeAll = (all: readonly KeptChoices[]) =>
  storeLocal(CHOICES_KEY, all.length > 0 ? JSON.stringify(all) : null)

/** Stores the choices of a composer, in place of its earlier ones and of those that it had in the window `former`. */
export function keepChoices(
  scope: string,
  { sessionId, agent, model, computer, files, filesKey }: ComposerChoices,
  former = '',
) {
  const all = readAll()
  const isOwn = (kept: KeptChoices) => kept.scope === scope && [windowId(), former].includes(kept.windowId)
  const isChosen = agent !== undefined || !!model || !!computer || !!files?.length
  const own = isChosen
    ? [{ scope, windowId: windowId(), sessionId, agent, model, computer, files, filesKey }]
    : []
  if (!isSameJson(all.filter(isOwn), own)) writeAll([...all.filter((kept) => !isOwn(kept)), ...own])
}

/** Moves what was chosen for a draft into the composer that has taken it over, unless something is chosen there. */
export function takeOverChoices(scope: string, { key, windowId: former }: Pick<Draft, 'key' | 'windowId'>) {
  const all = readAll()
  const left = all.find((kept) => kept.scope === key && kept.windowId === former)
  if (!left || all.some((kept) => kept.scope === scope && kept.windowId === windowId())) return
  writeAll(all.map((kept) => (kept === left ? { ...left, scope, windowId: windowId() } : kept)))
}

/**
 * The choices of a composer when it was last in front, in this window or in one that is closed by now. Those of a
 * closed window are only for the same session, since its tab of that name may have shown another chat.
 */
export async function readChoices(scope: string, sessionId: string): Promise<ComposerChoices | undefined> {
  const ofScope = readAll().filter((kept) => kept.scope === scope)
  const own = ofScope.find((kept) => kept.windowId === windowId())
  if (own || ofScope.length === 0) return own
  const open = await openWindowIds()
  const left = ofScope.findLast((kept) => !open.has(kept.windowId) && kept.sessionId === sessionId)
  if (left) keepChoices(scope, left, left.windowId)
  return left
}

/**
 * What was chosen for the next message of each composer, so that it comes back with the text after a reload or a
 * restart. Windows number their tabs alike, so each record names its window.
 */
import type { Draft } from '@/store/chat/input-drafts'
import type { ExternalAgentInput, RequestedSkill, WorkspaceTargetSummary } from '@/store/chat/types'
import { keptForThisWindow } from '@/utils/kept-by-window'
import { keepValue, readKeptValue } from '@/utils/kept-values'
import { isSameJson } from '@/utils/records'
import { windowId } from '@/utils/window-identity'

const CHOICES = 'composer-choices:'

export interface ComposerChoices {
  /** Empty for a new chat. */
  sessionId: string
  /** Null for the bot itself; undefined while the user has not chosen. */
  agent?: ExternalAgentInput | null
  /** Only for a new chat that the bot itself answers. */
  model?: { id: string; effort: string }
  computer?: WorkspaceTargetSummary
  skills?: readonly RequestedSkill[]
  /** The names of the attached files. */
  files?: readonly string[]
  /** Where their content is stored. */
  filesKey?: string
}

interface KeptChoices extends ComposerChoices {
  scope: string
  windowId: string
}

const nameOf = (scope: string, window = windowId()) => `${CHOICES}${window}:${scope}`
const read = (name: string) => readKeptValue(name) as KeptChoices | undefined

/** Stores the choices of a composer, in place of its earlier ones. */
export function keepChoices(scope: string, choices: ComposerChoices) {
  const { agent, model, computer, skills, files } = choices
  const isChosen = agent !== undefined || !!model || !!computer || !!skills?.length || !!files?.length
  const own = isChosen ? { ...choices, scope, windowId: windowId() } : undefined
  if (!isSameJson(read(nameOf(scope)), own)) keepValue(nameOf(scope), own)
}

function move(left: KeptChoices, scope: string) {
  keepChoices(scope, left)
  keepValue(nameOf(left.scope, left.windowId), undefined)
}

/** Moves what was chosen for a draft into the composer that has taken it over, unless something is chosen there. */
export function takeOverChoices(scope: string, { key, windowId: former }: Pick<Draft, 'key' | 'windowId'>) {
  const left = read(nameOf(key, former))
  if (left && !read(nameOf(scope))) move(left, scope)
}

/**
 * The choices of a composer when it was last in front, in this window or in one that is closed by now. Those of a
 * closed window are only for the same session, since its tab of that name may have shown another chat.
 */
export async function readChoices(scope: string, sessionId: string): Promise<ComposerChoices | undefined> {
  const own = read(nameOf(scope))
  if (own) return own
  const isWanted = (kept: KeptChoices) => kept.scope === scope && kept.sessionId === sessionId
  const left = (await keptForThisWindow(CHOICES, isWanted)).at(-1)
  if (left) move(left, scope)
  return left
}

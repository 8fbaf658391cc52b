/** Which rows of a command's result are shown, and what picking one means. */
import type { CommandEvent, CommandResult, CommandResultItem } from '@/store/chat/types'
import { trimmedText } from '@/utils/records'

export interface CommandPanel {
  isError: boolean
  errorDetails: CommandEvent
  title: string
  text: string
  items: CommandResultItem[]
  data?: unknown
}

/** Lets the keys of the composer's text field control a list. */
export interface ListKeyBridge {
  hasHighlight: boolean
  navigate: (event: KeyboardEvent) => void
  select: (event: KeyboardEvent) => void
}

export type CommandResultSelection =
  | { kind: 'quick_action'; id: string; text: string }
  | { kind: 'skill'; id: string; title: string; description?: string }
  | { kind: 'runtime_permission'; modeId: string }

/**
 * The id decides before the title does: an item with id "skill.list" and title "Skills" gives
 * "/skill list". An id that is not in this map has to bring its slash text as its title.
 */
export const QUICK_ACTION_SLASH_TEXT: ReadonlyMap<string, string> = new Map([
  ['help', '/help'],
  ['skill.list', '/skill list'],
])

/**
 * Blanks and capitals in a kind don't matter here, so " Skill " is handled as "skill".
 */
const kindOf = (item: CommandResultItem) => trimmedText(item.kind).toLowerCase()

/**
 * Returns undefined for a row that can't be picked. The helpers for selectable and visible rows
 * below rely on that, so a new case here also makes its rows appear.
 */
export function resolveCommandResultSelection(
  item: CommandResultItem,
  currentActionId = '',
): CommandResultSelection | undefined {
  const id = trimmedText(item.id)
  const title = trimmedText(item.title)
  switch (kindOf(item)) {
    case 'runtime_mode':
      return item.id ? { kind: 'runtime_permission', modeId: item.id } : undefined
    case 'skill':
      return id && title ? { kind: 'skill', id, title: item.title, description: item.description } : undefined
    case 'quick_action': {
      // The current action gets no selection, which hides its row too. The default "" excludes
      // nothing, since an empty id never gets this far in the condition.
      if (id && id === currentActionId.trim()) return undefined
      const text = QUICK_ACTION_SLASH_TEXT.get(id) ?? title
      // With no id, the title "/usage" serves as both id and text. An unknown id with the title
      // "Usage" gives undefined, because the text has no leading slash.
      return text.startsWith('/') ? { kind: 'quick_action', id: id || title, text } : undefined
    }
    default:
      return undefined
  }
}

export const isCommandResultItemSelectable = (item: CommandResultItem, currentActionId = '') =>
  resolveCommandResultSelection(item, currentActionId) !== undefined

export const isCommandResultItemDisplayOnly = (item: CommandResultItem) =>
  kindOf(item) === 'runtime_mode_current'

export const isCommandResultItemVisible = (item: CommandResultItem, currentActionId = '') =>
  isCommandResultItemDisplayOnly(item) || isCommandResultItemSelectable(item, currentActionId)

export type ModeResultTexts = Record<
  'modesTitle' | 'modesText' | 'changedTitle' | 'changedText' | 'currentMode',
  string
>

/** The server lists modes without words around them; every other result stays as it is. */
export function commandResultPresentation(result: CommandResult, texts: ModeResultTexts): CommandResult {
  const isChange = result.kind === 'permission_mode_changed'
  if (!isChange && result.kind !== 'permission_modes') return result
  const items = result.items?.map((item) => {
    if (item.kind !== 'runtime_mode_current') return item
    // Empty parts are dropped before joining, so "Current" and "Asks first" become "Current · Asks
    // first", while a blank description leaves "Current" without a dangling separator. The item is
    // copied, not changed.
    return {
      ...item,
      description: [texts.currentMode, trimmedText(item.description)].filter(Boolean).join(' · '),
    }
  })
  return {
    ...result,
    title: isChange ? texts.changedTitle : texts.modesTitle,
    text: isChange ? texts.changedText : texts.modesText,
    items,
  }
}

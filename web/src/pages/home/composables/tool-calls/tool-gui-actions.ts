/** What bots do with a browser or a desktop: the actions that the catalog names, and how calls spell them. */
import { trimmedText } from '@/utils/records'
import { pickString, type ToolInput } from './tool-values'

/**
 * Each key is a tool, `namespace` is the prefix of its action keys, and `known` lists the actions
 * that may follow that prefix. An action missing from `known` gets the tool's fallback key, so a
 * new one has to be added here to get a key of its own.
 */
const GUI_ACTIONS = {
  browser_action: {
    namespace: 'browserAction',
    known: [
      'navigate',
      'click',
      'double_click',
      'focus',
      'type',
      'fill',
      'press',
      'hover',
      'select',
      'check',
      'uncheck',
      'scroll',
      'scroll_up',
      'scroll_down',
      'scroll_left',
      'scroll_right',
      'scroll_into_view',
      'drag',
      'upload',
      'wait',
      'keydown',
      'keyup',
      'go_back',
      'go_forward',
      'reload',
      'tab_new',
      'tab_select',
      'tab_close',
    ],
  },
  browser_observe: {
    namespace: 'browserObserve',
    known: [
      'snapshot',
      'get_content',
      'screenshot_annotate',
      'screenshot',
      'get_html',
      'evaluate',
      'get_url',
      'get_title',
      'pdf',
      'tab_list',
    ],
  },
  computer_observe: { namespace: 'computerObserve', known: ['snapshot', 'screenshot'] },
  computer_action: {
    namespace: 'computerAction',
    known: [
      'click',
      'click_right',
      'click_middle',
      'double_click',
      'type',
      'fill',
      'key',
      'scroll',
      'scroll_up',
      'scroll_down',
      'scroll_left',
      'scroll_right',
      'drag',
      'wait',
      'mouse_move',
      'pointer',
    ],
  },
  browser_remote_session: { namespace: 'remoteSession', known: ['create', 'close', 'status'] },
} satisfies Record<string, { namespace: string; known: readonly string[] }>

/**
 * The keys must be in lower case, because `normalizeGuiAction` lowers the name before it looks
 * here. That way `scrollIntoView` also becomes `scroll_into_view`.
 */
const GUI_ACTION_ALIASES = new Map([
  ['dblclick', 'double_click'],
  ['scrollintoview', 'scroll_into_view'],
  ['keyboard_type', 'type'],
  ['keyboard_inserttext', 'type'],
])
const GUI_SCROLL_DIRECTIONS = ['up', 'down', 'left', 'right']
/**
 * A left click has no variant of its own and stays `click`.
 */
const GUI_NON_LEFT_BUTTONS = ['right', 'middle']
/**
 * These are compared with the normalized name, so they must be in lower case too.
 */
const KEY_ACTIONS = ['press', 'key', 'keydown', 'keyup']

function normalizeGuiAction(action: unknown): string {
  const name = trimmedText(action).toLowerCase()
  return GUI_ACTION_ALIASES.get(name) ?? name
}

/** The catalog's name for the action; for one that it doesn't know, the tool's own with the action in it. */
export function resolveGuiAction(tool: keyof typeof GUI_ACTIONS, action: unknown, input: ToolInput = {}) {
  const { namespace, known }: { namespace: string; known: readonly string[] } = GUI_ACTIONS[tool]
  const name = normalizeGuiAction(action)
  if (!known.includes(name)) {
    // The parameter carries the action as the call spelled it, not the normalized name. An action
    // that isn't a string becomes an empty one.
    return { actionKey: tool, actionParams: { action: typeof action === 'string' ? action : '' } }
  }
  const variant = guiActionVariant(name, input)
  // A variant counts only if this tool knows it. A `click` with the right button gives
  // `computerAction.click_right`, but for `browser_action`, which lists no such variant, it stays
  // `browserAction.click`.
  return { actionKey: `${namespace}.${known.includes(variant) ? variant : name}` }
}

/**
 * Proposes a more specific name from the direction or the button, without regard to which tool is
 * meant, so the caller must check the result against the tool's own list. A `scroll` with
 * direction `Up` becomes `scroll_up`; without a usable direction the name comes back unchanged.
 */
function guiActionVariant(action: string, input: ToolInput): string {
  const direction = pickString(input, 'direction').toLowerCase()
  const button = pickString(input, 'button').toLowerCase()
  if (action === 'scroll' && GUI_SCROLL_DIRECTIONS.includes(direction)) return `scroll_${direction}`
  if (action === 'click' && GUI_NON_LEFT_BUTTONS.includes(button)) return `click_${button}`
  return action
}

/** The key that a key action presses. */
export const guiKeyTarget = (input: ToolInput) =>
  KEY_ACTIONS.includes(normalizeGuiAction(input.action)) ? pickString(input, 'key') : ''

import { oneOf } from './one-of'

/** The tools with which a bot works on a screen as a person would. */
const GUI_TOOL_NAMES = [
  'browser_action',
  'browser_observe',
  'browser_remote_session',
  'computer_action',
  'computer_observe',
] as const

export const isGuiToolName = oneOf(GUI_TOOL_NAMES)

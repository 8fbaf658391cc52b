/**
 * Every keyboard command, by the name of its label. Shell and page exchange only the ids. A new command also needs a
 * chord in `keyboard-bindings.ts`, a handler (`useKeyboardCommand`, or `workbench-commands.ts`), and the label itself
 * under "keyboard.commands" in `settings.json`.
 */
export const appKeyboardCommands = {
  closeCurrentWorkspaceTab: 'close-current-workspace-tab',
  saveActiveFile: 'save-active-file',
  toggleSidebar: 'toggle-sidebar',
  openSettings: 'open-settings',
  newChatSession: 'new-chat-session',
  focusChatInput: 'focus-chat-input',
  showSessions: 'show-sessions',
  showFiles: 'show-files',
  showSchedule: 'show-schedule',
  showZindra: 'show-zindra',
  nextWorkspaceTab: 'next-workspace-tab',
  previousWorkspaceTab: 'previous-workspace-tab',
  splitWorkspaceRight: 'split-workspace-right',
  splitWorkspaceBelow: 'split-workspace-below',
  newTerminal: 'new-terminal',
  newBrowser: 'new-browser',
  closeMediaLightbox: 'close-media-lightbox',
  mediaLightboxPrev: 'media-lightbox-prev',
  mediaLightboxNext: 'media-lightbox-next',
} as const

export type AppKeyboardCommand = (typeof appKeyboardCommands)[keyof typeof appKeyboardCommands]

const ids: ReadonlySet<unknown> = new Set(Object.values(appKeyboardCommands))

export function isAppKeyboardCommand(value: unknown): value is AppKeyboardCommand {
  return ids.has(value)
}

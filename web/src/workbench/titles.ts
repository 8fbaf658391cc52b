/*
 * Turns the target of a tab into its title. Names carried by the target are generally preferred,
 * with translated text as the fallback; a chat also consults the session source, which may be
 * absent.
 */
import type { SessionSummary } from '@tavro/sdk'
import { i18n } from '@/i18n'
import { extractFilename } from '@/utils/paths'
import { sessionTitle } from '@/utils/session-titles'
import type { ChatTabTarget, TabTarget } from './types'

/** What the chat knows of its sessions. */
export interface SessionSource {
  /** The session belongs to a first message that the server has not taken yet. */
  isSessionTentative: (sessionId: string) => boolean
  knownSessionSummary: (sessionId: string) => SessionSummary | null | undefined
}

const text = (key: string, args: Record<string, unknown> = {}) => i18n.global.t(key, args).trim()

export const workbenchFileBaseName = extractFilename

export function resolveWorkbenchTabTitle(target: TabTarget, sessions?: SessionSource | null): string {
  switch (target.kind) {
    case 'chat':
      return chatTitle(target, sessions)
    case 'file':
      return workbenchFileBaseName(target.filePath)
    case 'preview':
      return text('chat.previewTab', { name: workbenchFileBaseName(target.filePath) })
    case 'asset':
      return target.name.trim() || 'file'
    case 'terminal':
      // A blank shell title counts as none, so instance 2 then shows the default label followed by
      // 2.
      return target.shellTitle?.trim() || `${text('bots.terminal.defaultTabLabel')} ${target.instance}`
    case 'browser':
      // `customTitle` only decides whether the address is shown; a blank address still falls back
      // to the label and number.
      return (
        (target.customTitle && target.address.trim()) || `${text('chat.tabs.browser')} ${target.instance}`
      )
    case 'display':
      return text('chat.display.title')
    case 'schedule':
      return target.customTitle?.trim() || text('chat.tabs.schedule')
  }
}

function chatTitle({ sessionId, fallbackTitle }: ChatTabTarget, sessions?: SessionSource | null): string {
  const session = sessionId?.trim()
  // A tentative session is titled as new before any summary is looked up.
  if (!session || sessions?.isSessionTentative(session)) return text('chat.newSession')
  const summary = sessions?.knownSessionSummary(session)
  // Once a summary exists, `fallbackTitle` is ignored, even if the summary gives an empty title.
  const known = summary ? sessionTitle(summary) : fallbackTitle?.trim()
  return known || text('chat.untitledSession')
}

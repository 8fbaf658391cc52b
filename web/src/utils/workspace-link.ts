import { tryParseLocalhostHref } from './browser-address'

export type WorkspaceLink =
  /** An anchor in the page or a mail address. */
  | { kind: 'native' }
  | { kind: 'file'; path: string }
  /** A web server on the bot's machine. */
  | { kind: 'browser'; address: string }
  | { kind: 'external' }

/** What a link in a chat leads to; undefined for one that can't be opened, which is shown as text. */
export function classifyWorkspaceLink(href: string, label?: string): WorkspaceLink | undefined {
  const target = href.trim()
  if (label !== undefined && isBareDomain(target, label.trim())) return undefined
  if (/^(?:#|mailto:)/i.test(target)) return { kind: 'native' }
  if (/^\/(?!\/)/.test(target) && !target.includes('\\')) return classifyPath(target)
  const local = tryParseLocalhostHref(target)
  if (local) return { kind: 'browser', address: local.display }
  if (!/^(?:https?:)?\/\//i.test(target)) return undefined
  return URL.canParse(target.replace(/^\/\//, 'https://')) ? { kind: 'external' } : undefined
}

/**
 * Whether the link is a bare name such as "notes.md". In a text that is a file far more often than a site, though the
 * parser made a link of it.
 */
function isBareDomain(href: string, label: string): boolean {
  if (!/^http:\/\//i.test(href) || /^www\./i.test(label)) return false
  const asAddress = `http://${label}`
  return URL.canParse(href) && URL.canParse(asAddress) && new URL(asAddress).href === new URL(href).href
}

function classifyPath(target: string): WorkspaceLink | undefined {
  try {
    const path = decodeURIComponent(target.split(/[?#]/, 1)[0]!)
    // oxlint-disable-next-line no-control-regex
    return /[\u0000-\u001f\u007f]/.test(path) ? undefined : { kind: 'file', path }
  } catch {
    return undefined
  }
}

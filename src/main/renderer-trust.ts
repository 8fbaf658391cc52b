import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseUrl } from './addresses'

export interface RendererTrustOptions {
  /** The page server of a development run. When it is set, nothing else is trusted. */
  devBaseUrl?: string
  /** The page's entry file. */
  productionEntry: string
  hostedOrigin: string
}

/** Recognises the application's own page by its URL; no other sender is trusted. */
export function isTrustedRendererUrl(rawUrl: string, options: RendererTrustOptions): boolean {
  const url = parseUrl(rawUrl)
  if (!url) return false
  const devBaseUrl = options.devBaseUrl?.trim()
  if (devBaseUrl) {
    const page = parseUrl(`${devBaseUrl.replace(/\/+$/, '')}/index.html`)
    return page !== undefined && url.origin === page.origin && url.pathname === page.pathname
  }
  if (`${url.protocol}//${url.host}` === options.hostedOrigin) return true
  if (url.protocol !== 'file:') return false
  try {
    return resolve(fileURLToPath(url)) === resolve(options.productionEntry)
  } catch {
    return false
  }
}

export interface IpcTrustInput {
  hasChatWindow: boolean
  isChatWindowSender: boolean
  hasSenderFrame: boolean
  isMainFrame: boolean
  senderUrl: string
}

function isTrustedIpcSender(input: IpcTrustInput, options: RendererTrustOptions): boolean {
  const { hasChatWindow, isChatWindowSender, hasSenderFrame, isMainFrame, senderUrl } = input
  return (
    hasChatWindow &&
    isChatWindowSender &&
    hasSenderFrame &&
    isMainFrame &&
    isTrustedRendererUrl(senderUrl, options)
  )
}

export function assertTrustedIpcSender(input: IpcTrustInput, options: RendererTrustOptions) {
  if (!isTrustedIpcSender(input, options)) {
    throw new Error('IPC request rejected from an untrusted renderer')
  }
}

const ALLOWED_MAIN_FRAME_PERMISSIONS = ['clipboard-sanitized-write', 'fullscreen', 'media']

export interface PermissionInput {
  isChatWindowContents: boolean
  isMainFrame: boolean
  permission: string
  mediaTypes?: readonly string[]
  requestingUrl: string
}

/** The page may write to the clipboard, go full screen and use the microphone. Embedded frames may do nothing. */
export function isAllowedMainFramePermissionRequest(
  input: PermissionInput,
  options: RendererTrustOptions,
): boolean {
  const { isChatWindowContents, isMainFrame, permission, mediaTypes = [], requestingUrl } = input
  if (!isChatWindowContents || !isMainFrame) return false
  if (!ALLOWED_MAIN_FRAME_PERMISSIONS.includes(permission)) return false
  if (permission === 'media' && !(mediaTypes.length > 0 && mediaTypes.every((type) => type === 'audio'))) {
    return false
  }
  return isTrustedRendererUrl(requestingUrl, options)
}

/** Addresses that open outside the page. */
const desktopBridge = () => window.api?.desktop

export const canOpenDesktopExternalUrl = () => desktopBridge()?.openExternalUrl !== undefined

/** Opens the address in the system's browser. Returns undefined without the shell: open a window then. */
export const openDesktopExternalUrl = (url: string): Promise<void> | undefined =>
  desktopBridge()?.openExternalUrl(url)

/** The address as the browser writes it; undefined unless it is http or https. */
export function safeHttpUrl(rawUrl: string): string | undefined {
  const url = URL.canParse(rawUrl) ? new URL(rawUrl) : undefined
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined
}

/** Like `safeHttpUrl`, and fails with `errorCode` for any other address. */
export function parseSafeHttpUrl(rawUrl: string, errorCode: string): string {
  const url = safeHttpUrl(rawUrl)
  if (!url) throw new Error(errorCode)
  return url
}

/** Addresses that open outside the page. */
const desktopBridge = () => window.api?.desktop

export const canOpenDesktopExternalUrl = () => desktopBridge()?.openExternalUrl !== undefined

/** Hands the address to the system's browser. Nothing comes back without the shell: open a window then. */
export const openDesktopExternalUrl = (url: string): Promise<void> | undefined =>
  desktopBridge()?.openExternalUrl(url)

/** The address as the browser writes it, when it leads to the web; else this fails with `errorCode`. */
export function parseSafeHttpUrl(rawUrl: string, errorCode: string): string {
  const url = URL.canParse(rawUrl) ? new URL(rawUrl) : undefined
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') throw new Error(errorCode)
  return url.href
}

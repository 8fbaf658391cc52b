import type { ILink } from '@xterm/xterm'
import { LOCALHOST_URL_REGEX, tryParseLocalhostHref } from '@/utils/browser-address'

/** The addresses of the bot's own servers in a line of the terminal. `openInTab` returns whether it opened one. */
export function findTerminalLinks(line: string, y: number, openInTab: (address: string) => boolean): ILink[] {
  return [...line.matchAll(LOCALHOST_URL_REGEX)].flatMap(({ 0: text, index }) => {
    const address = tryParseLocalhostHref(text)
    if (!address) return []
    return {
      text,
      range: { start: { x: index + 1, y }, end: { x: index + text.length, y } },
      activate() {
        if (openInTab(address.display)) return
        window.open(/^https?:\/\//i.test(text) ? text : `http://${text}`, '_blank', 'noopener')
      },
    }
  })
}

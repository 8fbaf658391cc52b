/** A bot's desktop without an X server: a page in the headless Chromium, seen as JPEG pictures and driven by keysyms. */
import { EventEmitter } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { slice, type State } from '../core/state'
import { openHeadlessPage } from './headless-browser'

/**
 * Both the page's viewport and the size announced to RFB viewers, so pointer positions need no
 * scaling.
 */
export const DESKTOP_SIZE = { width: 1280, height: 800 }

/**
 * Keysyms above this offset carry a Unicode code point: 0x010020ac less the offset is 0x20ac, the
 * euro sign.
 */
const UNICODE_KEYSYMS = 0x0100_0000
const F1 = 0xffbe
const CONTROL = 0xffe3
const WHEEL_STEP = 60
/**
 * The position in this list is the button's bit in the pointer mask: left 1, middle 2, right 4.
 */
const BUTTONS = ['left', 'middle', 'right'] as const
const NAMED_KEYS: Record<number, string> = {
  0xff08: 'Backspace',
  0xff09: 'Tab',
  0xff0d: 'Enter',
  0xff1b: 'Escape',
  0xff50: 'Home',
  0xff51: 'ArrowLeft',
  0xff52: 'ArrowUp',
  0xff53: 'ArrowRight',
  0xff54: 'ArrowDown',
  0xff55: 'PageUp',
  0xff56: 'PageDown',
  0xff57: 'End',
  0xff63: 'Insert',
  0xffe1: 'Shift',
  [CONTROL]: 'Control',
  0xffe9: 'Alt',
  0xffeb: 'Meta',
  0xffff: 'Delete',
}

/** The text of each desktop's notes window. */
export const desktopNotes = slice('desktop-notes', () => new Map<string, string>())

/**
 * Printable ASCII keysyms equal their character codes, and the function keys are consecutive:
 * 0xffc0 is two past F1 and gives F3.
 */
function keyName(keysym: number): string | undefined {
  if (keysym >= 0x20 && keysym < 0x7f) return String.fromCodePoint(keysym)
  return keysym >= F1 && keysym < F1 + 12 ? `F${keysym - F1 + 1}` : NAMED_KEYS[keysym]
}

/** A character that no key of the page's keyboard has. */
function foreignCharacter(keysym: number): string | undefined {
  if (keysym >= 0xa0 && keysym <= 0xff) return String.fromCodePoint(keysym)
  const codePoint = keysym - UNICODE_KEYSYMS
  // The upper bound matters because String.fromCodePoint throws beyond 0x10ffff. Keysyms below the
  // offset give a negative number and end as undefined.
  return codePoint > 0xff && codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : undefined
}

/**
 * Held keys, buttons and clipboard belong to the desktop, not to one viewer. Keys and buttons are
 * noted as soon as they arrive, while their effect on the page waits in the queue.
 */
export class PageDesktop extends EventEmitter<{ picture: []; clipboard: [text: string] }> {
  picture: Buffer | undefined
  readonly heldKeys = new Set<number>()
  buttonMask = 0
  #clipboard = ''
  #inputs: Promise<unknown> = Promise.resolve()

  constructor(
    readonly page: Page,
    readonly log: (line: string) => void,
  ) {
    super()
  }

  /** Input reaches the page in the order in which it came. */
  #queue(input: () => Promise<unknown>) {
    // The catch belongs to each input, so one failure does not stop those queued after it.
    this.#inputs = this.#inputs.then(input).catch((error: unknown) => {
      if (!this.page.isClosed()) this.log(`[desktop] input failed: ${String(error)}`)
    })
  }

  /** Later keys wait for the text, since the keys that paste it follow its announcement at once. */
  setClipboard(text: Promise<string>) {
    this.#queue(async () => (this.#clipboard = await text))
  }

  key(keysym: number, isDown: boolean) {
    // A release without a matching press goes no further.
    if (isDown) this.heldKeys.add(keysym)
    else if (!this.heldKeys.delete(keysym)) return
    const { keyboard } = this.page
    const name = keyName(keysym)
    const shortcut = isDown && this.heldKeys.has(CONTROL) ? name?.toLowerCase() : undefined
    // The selection is read before the key itself is queued, since cutting would remove it.
    if (shortcut === 'c' || shortcut === 'x') this.#queue(() => this.#copySelection())
    const character = isDown ? foreignCharacter(keysym) : undefined
    // Pasting inserts the desktop's own clipboard in place of the key press.
    if (shortcut === 'v') this.#queue(() => keyboard.insertText(this.#clipboard))
    else if (character) this.#queue(() => keyboard.insertText(character))
    else if (name) this.#queue(() => (isDown ? keyboard.down(name) : keyboard.up(name)))
  }

  async #copySelection() {
    const text = await this.page.evaluate<string>('getSelection().toString()')
    // An empty selection leaves the previous clipboard in place.
    if (!text) return
    this.#clipboard = text
    this.emit('clipboard', text)
  }

  pointer(x: number, y: number, mask: number) {
    // The exclusive or leaves just the buttons that differ: from 1 to 5 it gives 4, so only the
    // right button is pressed.
    const changed = mask ^ this.buttonMask
    this.buttonMask = mask
    const { mouse } = this.page
    this.#queue(async () => {
      await mouse.move(x, y)
      for (const [index, button] of BUTTONS.entries()) {
        const bit = 1 << index
        if (changed & bit) await (mask & bit ? mouse.down({ button }) : mouse.up({ button }))
      }
      // The wheel arrives as buttons 8 and 16. Testing the new mask as well scrolls on the press
      // and not again on the release.
      if (changed & mask & 8) await mouse.wheel(0, -WHEEL_STEP)
      if (changed & mask & 16) await mouse.wheel(0, WHEEL_STEP)
    })
  }
}

export async function openPageDesktop(state: State, botId: string): Promise<PageDesktop> {
  const page = await openHeadlessPage(state, { viewport: DESKTOP_SIZE })
  const desktop = new PageDesktop(page, (line) => state.log(line))
  // Exposed before the content is set, so that the page's scripts can find it. Taking the size
  // returns a number to the page instead of the map with every bot's notes.
  await page.exposeFunction('keepNotes', (text: string) => desktopNotes(state).set(botId, text).size)
  await page.setContent(await readFile(join(import.meta.dirname, 'desktop.html'), 'utf8'))
  await page.locator('textarea').fill(desktopNotes(state).get(botId) ?? '')

  const session = await page.context().newCDPSession(page)
  // Listening starts before the screencast, so the first frame is not missed. Chromium holds back
  // further frames until earlier ones are acknowledged.
  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    desktop.picture = Buffer.from(data, 'base64')
    desktop.emit('picture')
    session.send('Page.screencastFrameAck', { sessionId }).catch(() => {}) // The page has closed.
  })
  await session.send('Page.startScreencast', { format: 'jpeg', quality: 85 })
  return desktop
}

/*
 * Shows a message box as a browser window of its own, whose whole page travels in a `data:`
 * address. A button or Escape sets the global `chosen` in that page; the code here waits for it,
 * closes the browser and turns the value into a button index. Closing the window counts as
 * cancelling. Each box has a temporary profile, which is removed whatever happens.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import type { MessageBox } from '..'
import { findBrowser } from './browser'

const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif }
  body { box-sizing: border-box; min-height: 100vh; margin: 0; padding: 24px; display: flex; flex-direction: column }
  h1 { margin: 0 0 8px; font-size: 16px; font-weight: 600 }
  p { margin: 0; flex: 1; white-space: pre-wrap; overflow-wrap: anywhere }
  footer { margin-top: 24px; display: flex; flex-direction: row-reverse; gap: 8px }
  button { font: inherit; padding: 4px 16px; min-width: 80px }`

/**
 * Turns "<" into "&#60;". Quotes stay as they are, so the result fits between tags but not inside
 * an attribute.
 */
const escapeHtml = (text: string) => text.replace(/[&<]/g, (sign) => `&#${sign.charCodeAt(0)};`)

function boxDocument({ message, detail, buttons, cancelId }: MessageBox) {
  // The first button has the focus, so Enter picks it, and the reversed row puts it at the right
  // edge. The assignment without a declaration creates the global that `showMessageBox` polls.
  const choices = buttons.map(
    (label, index) =>
      `<button ${index === 0 ? 'autofocus' : ''} onclick="chosen = ${index}">${escapeHtml(label)}</button>`,
  )
  return `<!doctype html><title>Tavro</title><style>${STYLE}</style>
    <body onkeydown="if (event.key === 'Escape') chosen = ${cancelId}">
    <h1>${escapeHtml(message)}</h1><p>${escapeHtml(detail)}</p><footer>${choices.join('')}</footer>`
}

/**
 * Shows a message in a small window of its own, since the main window may be what failed. Answers the index of the
 * chosen button.
 */
export async function showMessageBox(box: MessageBox): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'tavro-message-'))
  try {
    // Chromium refuses to run its sandbox as root; Windows has no `getuid`, which leaves the
    // sandbox on. The two nulls switch off Playwright's fixed page size and its emulated light
    // theme.
    const context = await chromium.launchPersistentContext(profile, {
      executablePath: findBrowser(),
      headless: false,
      viewport: null,
      colorScheme: null,
      chromiumSandbox: process.getuid?.() !== 0,
      ignoreDefaultArgs: ['--enable-automation'],
      args: [
        '--test-type',
        '--class=Tavro',
        '--window-size=480,260',
        `--app=data:text/html;charset=utf-8,${encodeURIComponent(boxDocument(box))}`,
      ],
    })
    // With no time limit, the box waits as long as the user does.
    const choice = await context
      .pages()[0]
      ?.waitForFunction(
        // The choice becomes a text, since `waitForFunction` takes the number 0 for "not yet".
        () => 'chosen' in globalThis && String(Reflect.get(globalThis, 'chosen')),
        undefined,
        { timeout: 0 },
      )
      .then((chosen) => chosen.jsonValue())
      .catch(() => undefined) // The window was closed.
    // The browser must let go of its profile before the folder is deleted.
    await context.close()
    // The first button arrives as "0", which is truthy and gives 0; only undefined leads to
    // `cancelId`.
    return choice ? Number(choice) : box.cancelId
  } finally {
    rmSync(profile, { recursive: true, force: true })
  }
}

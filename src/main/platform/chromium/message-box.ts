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

/** A small window of its own, so that it can tell why there is no other. Answers the chosen button. */
export async function showMessageBox({ message, detail, buttons, cancelId }: MessageBox): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'tavro-message-'))
  try {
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
        '--app=data:text/html,<title>Tavro</title>',
      ],
    })
    const [page] = context.pages()
    const answer = page?.evaluate(
      ({ style, title, text, labels, cancel }) => {
        document.head.append(Object.assign(document.createElement('style'), { textContent: style }))
        const heading = Object.assign(document.createElement('h1'), { textContent: title })
        const paragraph = Object.assign(document.createElement('p'), { textContent: text })
        const footer = document.createElement('footer')
        document.body.append(heading, paragraph, footer)
        return new Promise<number>((resolve) => {
          labels.forEach((textContent, index) => {
            const button = Object.assign(document.createElement('button'), { textContent })
            button.onclick = () => resolve(index)
            footer.append(button)
            if (index === 0) button.focus()
          })
          onkeydown = ({ key }) => key === 'Escape' && resolve(cancel)
        })
      },
      { style: STYLE, title: message, text: detail, labels: buttons, cancel: cancelId },
    )
    const chosen = await answer?.catch(() => cancelId) // The window was closed.
    await context.close()
    return chosen ?? cancelId
  } finally {
    rmSync(profile, { recursive: true, force: true })
  }
}

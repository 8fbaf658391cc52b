/**
 * Takes pictures of gallery pages in both themes.
 *
 *   npx tsx packages/ui/gallery/shoot.ts FAMILY... --out DIR [--size 1280x800] [--scheme ocean] [--lang ja] [--open BUTTON]
 *
 * writes DIR/FAMILY-light.png and DIR/FAMILY-dark.png. --open presses the button with that text first
 * (dialogs, menus). Errors of the page are printed, and end the script with code 1.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { chromium } from 'playwright-core'
import { createServer } from 'vite'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    out: { type: 'string', default: '/tmp/ui-gallery' },
    size: { type: 'string', default: '1280x800' },
    scheme: { type: 'string', default: 'tavro' },
    lang: { type: 'string', default: 'en' },
    open: { type: 'string' },
  },
})
const [width = 1280, height = 800] = values.size.split('x').map(Number)
mkdirSync(values.out, { recursive: true })

// A cache of its own: two scripts that share one would rewrite each other's prepared packages.
process.env.GALLERY_CACHE = join(values.out, '.vite')
const server = await createServer({
  configFile: fileURLToPath(new URL('./vite.config.ts', import.meta.url)),
  logLevel: 'error',
  server: { port: 0, hmr: false, watch: null },
})
await server.listen()
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
let failed = false

for (const family of positionals) {
  for (const theme of ['light', 'dark']) {
    const page = await browser.newPage({ viewport: { width, height } })
    const report = (text: string) => {
      failed = true
      console.error(`${family} ${theme}: ${text}`)
    }
    page.on('pageerror', (error) => report(error.message))
    page.on('console', (message) => {
      if (message.type() === 'error' || message.type() === 'warning') report(message.text())
    })
    const query = new URLSearchParams({ family, theme, scheme: values.scheme, lang: values.lang })
    await page.goto(`${server.resolvedUrls!.local[0]}?${query}`, { waitUntil: 'networkidle' })
    await page.evaluate(() => document.fonts.ready)
    if (values.open) {
      await page.getByRole('button', { name: values.open, exact: true }).first().click()
      await page.waitForTimeout(400)
    }
    const file = join(values.out, `${family}-${theme}.png`)
    await page.screenshot({ path: file, fullPage: !values.open })
    console.log(file)
    await page.close()
  }
}

await browser.close()
await server.close()
process.exit(failed ? 1 : 0)

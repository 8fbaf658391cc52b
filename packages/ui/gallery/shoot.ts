/**
 * Takes pictures of gallery pages in both themes.
 *
 *   npx tsx packages/ui/gallery/shoot.ts [FAMILY...] --out DIR [--size 1280x800] [--scheme ocean] [--lang ja] [--open BUTTON]
 *
 * writes DIR/FAMILY-light.png and DIR/FAMILY-dark.png, of every family when none is named. --open presses the button
 * with that text first (dialogs, menus). Errors of the page are printed, and end the script with code 1.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { parseArgs } from 'node:util'
import { chromium } from 'playwright-core'
import { serveGallery } from './serve'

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
const families = positionals.length
  ? positionals
  : readdirSync(join(import.meta.dirname, 'pages')).map((file) => basename(file, '.vue'))

const gallery = await serveGallery()
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
let failed = false

async function shoot(family: string) {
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
    await page.goto(gallery.address({ family, theme, scheme: values.scheme, lang: values.lang }))
    await page.locator('main > *').first().waitFor()
    await page.evaluate(() => document.fonts.ready)
    if (values.open) await page.getByRole('button', { name: values.open, exact: true }).first().click()
    // Wait until what opens is in place, and the page's pictures have arrived.
    await page.waitForTimeout(400)
    const file = join(values.out, `${family}-${theme}.png`)
    await page.screenshot({ path: file, fullPage: !values.open })
    console.log(file)
    await page.close()
  }
}

// Four at a time: more would only wait for each other.
const waiting = [...families]
await Promise.all(
  Array.from({ length: 4 }, async () => {
    for (let family = waiting.shift(); family; family = waiting.shift()) await shoot(family)
  }),
)

await browser.close()
await gallery.close()
process.exit(failed ? 1 : 0)

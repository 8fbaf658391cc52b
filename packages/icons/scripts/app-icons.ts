/**
 * Draws the application's icons from the product's mark: build/ for the packages of each system, and the
 * page's logo.svg.
 *
 *   npx tsx packages/icons/scripts/app-icons.ts
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { chromium } from 'playwright-core'
import { icns, ico } from './icon-files'

const root = new URL('../../../', import.meta.url)
const [left, right] = [...read('TavroColor').matchAll(/ d="([^"]+)"/g)].map((match) => match[1]!)

/** The mark on its tile. macOS leaves a margin around an icon; elsewhere it fills the square. */
function tile(size: number, { margin = 0 } = {}) {
  const side = size - 2 * margin
  // In small icons the mark takes more room, and its edges stand on whole pixels.
  const width = 2 * Math.round((side * (size > 32 ? 0.62 : 0.75)) / 2)
  const scale = width / 48
  const x = (size - width) / 2
  const y = Math.round((size - 42 * scale) / 2 + side * 0.01) - 3 * scale
  return svg(
    size,
    `<defs><linearGradient id="tile" x2="0" y2="1"><stop stop-color="#8561f4"/><stop offset="1" stop-color="#6631d1"/></linearGradient></defs>
  <rect x="${margin}" y="${margin}" width="${side}" height="${side}" rx="${side * 0.225}" fill="url(#tile)"/>
  <g transform="translate(${x} ${y}) scale(${scale})"><path fill="#fff" d="${left}"/><path fill="#cfc7ff" d="${right}"/></g>`,
  )
}

/** The bare mark for the tray, a third as large as it is drawn, so that it stands on whole pixels. */
function tray(size: number, colours: [string, string]) {
  const paths = `<path fill="${colours[0]}" d="${left}"/><path fill="${colours[1]}" d="${right}"/>`
  return svg(size, `<g transform="scale(${size / 18}) translate(1 1) scale(${1 / 3})">${paths}</g>`)
}

function svg(size: number, content: string) {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}">
  ${content}
</svg>
`
}

function read(name: string) {
  return readFileSync(new URL(`../artwork/${name}.svg`, import.meta.url), 'utf8')
}

function write(path: string, content: string | Uint8Array) {
  const file = new URL(path, root)
  mkdirSync(new URL('.', file), { recursive: true })
  writeFileSync(file, content)
}

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
const page = await browser.newPage()

async function png(size: number, drawing: string) {
  await page.setViewportSize({ width: size, height: size })
  await page.setContent(`<body style="margin:0">${drawing}`)
  return page.screenshot({ omitBackground: true })
}

const tiles = new Map<number, Buffer>()
for (const size of [16, 24, 32, 48, 64, 128, 256, 512, 1024]) tiles.set(size, await png(size, tile(size)))
for (const [size, image] of tiles) if (size < 1024) write(`build/icons/${size}x${size}.png`, image)
write('build/icon.png', tiles.get(1024)!)
write('build/icon.ico', ico([16, 24, 32, 48, 64, 128, 256].map((size) => [size, tiles.get(size)!])))

const macTiles: [number, Buffer][] = []
for (const size of [32, 64, 128, 256, 512, 1024]) {
  macTiles.push([size, await png(size, tile(size, { margin: Math.round(size * 0.0977) }))])
}
write('build/icon.icns', icns(macTiles))

// macOS paints a template in the menu bar's own colour and only reads its shape.
write('build/tray-icon.png', await png(72, tray(72, ['#764be5', '#a490ff'])))

write('web/public/logo.svg', tile(32))
await browser.close()

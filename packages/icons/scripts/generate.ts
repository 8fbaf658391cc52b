/**
 * Writes one component per logo of the catalogue, and the index of them all.
 *
 *   npx tsx packages/icons/scripts/generate.ts
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { draw } from './artwork'
import { families } from './catalog'

const target = new URL('../src/icons/', import.meta.url)
const note = '// Written by scripts/generate.ts from the catalogue and its artwork.\n'

rmSync(target, { recursive: true, force: true })
mkdirSync(target)

const index = Object.entries(families).map(([family, logos]) => {
  for (const [name, artwork] of Object.entries(logos)) {
    const { viewBox, fill, markup } = draw(name, artwork)
    const drawing = markup.includes(' id="') ? `(id) => \`${nameByInstance(markup)}\`` : `'${markup}'`
    const call = `logo('${name}', '${viewBox}', ${fill ? `'${fill}'` : undefined}, ${drawing})`
    writeFileSync(
      new URL(`${name}.ts`, target),
      `${note}import { logo } from '../logo'\n\nexport const ${name} = /* @__PURE__ */ ${call}\n`,
    )
  }
  const exports = Object.keys(logos).map((name) => `export { ${name} } from './icons/${name}'\n`)
  return `\n// ${family}\n${exports.join('')}`
})
writeFileSync(new URL('../index.ts', target), note + index.join(''))

/** Puts the instance's id before the name of every gradient, where it is defined and where it is used. */
function nameByInstance(markup: string) {
  return markup.replaceAll(/( id="|url\(#)(?:lobe-icons-)?([\w-]+?)(?:-_R_0_)?(?="|\))/g, '$1${id}-$2')
}

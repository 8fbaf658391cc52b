/** Makes the installers for this system in `release/`. Further arguments go to electron-builder. */
import { packageApplication, refusalOf, STAGE } from './packaging.mjs'
import { buildPage, fail, installPackages } from './prepare.mjs'

const refusal = refusalOf(process.env)
if (refusal) fail(refusal)

await installPackages()
console.log('Building…')
const { code } = await packageApplication({
  stagePage: () => buildPage({ env: { TAVRO_PACKAGE_STAGE: STAGE } }),
  builderArguments: process.argv.slice(2),
})
if (code !== 0) fail('Packaging failed; the lines above say why.')
console.log('The result lies in release/.')

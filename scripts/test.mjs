/**
 * Runs all checks: formatting, lint, types, unused code, unit tests and build side by side, then the end-to-end tests.
 */
import { buildPage, buildShell, installBrowser, installPackages, run } from './prepare.mjs'

await installPackages()

const quiet = { print: false }
const checks = {
  formatting: () => run('prettier', ['--check', '--log-level', 'warn', '.'], quiet),
  lint: () => run('oxlint', ['--deny-warnings'], quiet),
  'unused code and packages': () => run('knip', ['--no-progress', '--no-config-hints'], quiet),
  types: () => run('vue-tsc', ['--noEmit'], quiet),
  'build and packaging': async () => {
    const [page, shell] = await Promise.all([buildPage(quiet), buildShell(quiet)])
    if (page.code || shell.code) return { code: 1, output: page.output + shell.output }
    return await run('node', ['scripts/check-package.mjs'], quiet)
  },
  'unit tests': () => run('vitest', ['run'], quiet),
}

async function report(name, check) {
  const start = Date.now()
  const { code, output } = await check()
  const seconds = ((Date.now() - start) / 1000).toFixed(1)
  console.log(`${code === 0 ? 'ok    ' : 'FAILED'} ${name} (${seconds} s)`)
  if (code !== 0 || name.endsWith('tests')) console.log(output.trimEnd())
  return code === 0
}

const results = await Promise.all([
  installBrowser(),
  ...Object.entries(checks).map(([name, check]) => report(name, check)),
])
if (!results.slice(1).every(Boolean)) {
  console.log('The end-to-end tests did not run: mend the above first.')
  process.exit(1)
}
const endToEnd = await report('end-to-end tests', () =>
  run('vitest', ['run', '--config', 'tests/vitest.config.ts'], quiet),
)
process.exit(endToEnd ? 0 : 1)

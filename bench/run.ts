/** npm run bench [NAME…]: runs the benchmarks of this folder, one after the other. No figure fails a test. */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'

const NOT_MEASURED = ['run.ts', 'report.ts', 'page.ts']
const wanted = process.argv.slice(2)
const files = readdirSync(import.meta.dirname, { withFileTypes: true })
  .filter(
    (entry) => entry.isDirectory() || (entry.name.endsWith('.ts') && !NOT_MEASURED.includes(entry.name)),
  )
  .map((entry) => (entry.isDirectory() ? join(entry.name, 'measure.ts') : entry.name))
  .filter((file) => wanted.length === 0 || wanted.some((name) => file.startsWith(name)))

for (const file of files) {
  console.log(`\n${file.replace(/(\/measure)?\.ts$/, '')}`)
  spawnSync(process.execPath, ['--import', 'tsx', join(import.meta.dirname, file), ...wanted], {
    stdio: 'inherit',
  })
}

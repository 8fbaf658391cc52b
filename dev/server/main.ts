import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { startServer } from './index'
import { users } from './world/accounts'

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '4780' },
    files: { type: 'string' },
    page: { type: 'string' },
    quiet: { type: 'boolean' },
  },
})

const server = await startServer({
  ...values,
  port: Number(values.port),
  password: process.env.TAVRO_DEV_PASSWORD,
  sessions: join(import.meta.dirname, `../../node_modules/.cache/tavro-sessions-${values.port}.json`),
})
console.log(`Tavro's stand-in server: ${server.url}`)
console.log(`Password of everybody: ${server.state.options.password}`)
for (const { email, displayName } of users(server.state).values())
  console.log(`  ${email.padEnd(24)} ${displayName}`)

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)))
}

/*
 * Starts the server for daily use from the command line, with its state kept in a folder between
 * starts. It opens that folder, merges what was kept with the arguments, and prints the address,
 * the password and the users that can sign in. Signals and the loss of the parent process all lead
 * to one orderly end, which writes the snapshot before the process exits.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { openDataFolder } from './core/data-folder'
import { startServer } from './index'
import { users } from './world/accounts'
import { teams } from './world/teams'

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '4780' },
    files: { type: 'string' },
    page: { type: 'string' },
    quiet: { type: 'boolean' },
  },
})

// One folder for each port: two servers must not write the same snapshot.
const folder = process.env.TAVRO_DEV_DATA || join(homedir(), '.tavro-stand-in', values.port)
const kept = openDataFolder(folder)

/**
 * Later entries win: arguments replace what was kept, and the lines below replace both.
 * `parseArgs` leaves out options that weren't given, so these don't overwrite kept values. The
 * port arrives as text and becomes a number here.
 */
const server = await startServer({
  ...kept,
  ...values,
  clock: true,
  ipv6: true,
  port: Number(values.port),
  password: process.env.TAVRO_DEV_PASSWORD || kept.password,
}).catch((error: NodeJS.ErrnoException) => {
  if (error.code !== 'EADDRINUSE') throw error
  console.error(`Port ${values.port} is taken: name another one in TAVRO_DEV_PORT.`)
  process.exit(1)
})

let ending: Promise<never> | undefined
/**
 * A second signal gets the same promise, so the server is closed only once.
 */
const end = () => (ending ??= server.close().then(() => process.exit(0)))
// The channel to `npm start` closes when `npm start` ends, even if it was killed.
for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, end)
// The channel may have closed while the server was starting, before anyone listened for
// `disconnect`. Without a channel the value is `undefined`, and the server stays up.
if (process.connected === false) await end()

console.log(`Tavro's stand-in server: ${server.url}`)
console.log(`It keeps what you make in ${folder}; delete that folder to start anew.`)
console.log(`Password of everybody: ${server.state.options.password}`)
for (const user of users(server.state).values()) {
  const hasTeam = [...teams(server.state).values()].some(({ members }) => members.has(user.id))
  const canStart = !hasTeam && user.teamCreationAllowed && user.status === 'USER_STATUS_ACTIVE'
  const notes = [
    canStart && 'no team yet: starts from nothing',
    user.totpSecret && `asks for a code: give the key ${user.totpSecret} to an authenticator app`,
    user.status === 'USER_STATUS_PENDING_APPROVAL' && 'not approved yet, so the sign-in is refused',
  ].filter(Boolean)
  console.log(`  ${user.email.padEnd(24)} ${user.displayName}${notes.length ? ` (${notes.join(', ')})` : ''}`)
}

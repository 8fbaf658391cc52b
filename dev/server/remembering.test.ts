/*
 * Checks what a server finds again when it is closed and another starts on the same data folder.
 * Each test begins with a fresh temporary folder and a server on it. startAgain closes that
 * server, lets the test change the folder while none is running, and puts the next server into the
 * shared variable. State has to be read through that variable after a restart, because objects
 * fetched earlier belong to the closed server.
 */
import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openChat } from './chat/testing'
import { openDataFolder } from './core/data-folder'
import { slice } from './core/state'
import { startTestServer } from './testing'
import { allBooks } from './world/billing'
import { capture, openIntent } from './world/billing/payments'
import { botIds, bots } from './world/bots'
import { chats } from './world/chats'
import { NORTHWIND } from './world/teams'
import { workspacePath } from './world/workspace'

type Server = Awaited<ReturnType<typeof startTestServer>>

let folder: string
let server: Server
const start = () => startTestServer(openDataFolder(folder))

/**
 * Closing is awaited first, so nothing the old server still writes can replace what between puts
 * into the folder, and the next start reads exactly that.
 */
async function startAgain(between = () => {}) {
  await server.close()
  between()
  server = await start()
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavro-data-'))
  server = await start()
})
afterEach(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

/**
 * Looks up the current server at each call, so after startAgain it shows the turns that were
 * loaded, or undefined when the chat is gone.
 */
const turnsOf = (sessionId: string) => chats(server.state).get(sessionId)?.turns

test('chats, files and the password are there at the next start, for their owner only', async () => {
  const { password } = server.state.options
  await server.control({ do: 'pace', factor: 0 })
  await server.control({ do: 'file', bot: 'mira', path: '/data/kept.txt', content: 'still here' })
  const chat = await openChat(server.as('elena'), botIds.mira)
  const { session_id, run_id } = await chat.say('plain')
  chat.follow(session_id)
  await chat.ended(session_id, run_id)
  const before = chats(server.state)

  await startAgain()
  expect(chats(server.state)).toEqual(before)
  expect(turnsOf(session_id)?.map(({ role }) => role)).toEqual(['user', 'assistant'])
  const file = workspacePath(server.state, bots(server.state).get(botIds.mira)!, '/data/kept.txt')
  expect(readFileSync(file, 'utf8')).toBe('still here')
  expect(server.state.options.password).toBe(password)
  // The mask keeps the permission bits of group and others: 0o600 gives 0, while 0o644 would give
  // 0o044.
  const modes = ['.', 'password', 'state.json'].map((name) => statSync(join(folder, name)).mode & 0o077)
  expect(modes).toEqual([0, 0, 0])
})

const things = slice<unknown[]>('things', () => [])
/**
 * First read after the second restart, when the folder already has a history without this slice.
 */
const later = slice('added-later', () => ['seed'])

test('a slice keeps its kinds of value, also over a start that never read it; a new slice has its seed', async () => {
  // Plain JSON would turn the map into an empty object, the date into a string and Infinity into
  // null. The last value is an ordinary object that merely looks like a tagged map, and must come
  // back unchanged.
  const values = [
    new Map([['a', new Set([1])]]),
    Buffer.from([0, 255]),
    new Date(5),
    Infinity,
    { $kind: 'map', of: 'a client chose these names' },
  ]
  things(server.state).push(...values)
  await startAgain()
  // This server touches the bots but not the things, which therefore have to be carried over
  // unread.
  bots(server.state).delete(botIds.juno)
  await startAgain()
  expect(things(server.state)).toEqual(values)
  expect(later(server.state)).toEqual(['seed'])
})

// Text cut off in the middle, valid JSON that is no object, and an object with an unexpected
// format number. Each time the server must start with its usual bots and keep the text in exactly
// one other file.
test.each(['{"format":1,"slices":{"$ki', 'null', '{"format":99}'])(
  'the snapshot %s is set aside',
  async (text) => {
    await startAgain(() => writeFileSync(join(folder, 'state.json'), text))
    expect(bots(server.state).has(botIds.mira)).toBe(true)
    const aside = readdirSync(folder).filter((name) => name.includes('unreadable'))
    expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([text])
  },
)

test.each(['stopped', 'killed'])(
  'a reply ends with an error when the server is %s in its middle',
  async (how) => {
    const [snapshot, atKill] = [join(folder, 'state.json'), join(folder, 'at-kill')]
    const chat = await openChat(server.as('elena'), botIds.mira)
    const { session_id } = await chat.say('approval')
    // The copy below is only useful once the chat has reached the disk.
    await vi.waitFor(() => expect(readFileSync(snapshot, 'utf8')).toContain(session_id), 20_000)
    copyFileSync(snapshot, atKill)

    await startAgain(() => {
      // Closing has ended the server in good order, so the earlier copy is put back to leave the
      // disk as a sudden death would have.
      if (how === 'killed') copyFileSync(atKill, snapshot)
    })
    const [prompt, reply, ...more] = turnsOf(session_id) ?? []
    expect([reply?.turn_id, more]).toEqual([prompt?.turn_id, []])
    expect(reply?.messages?.at(-1)).toMatchObject({ type: 'error', code: 'runtime_owner_lease_expired' })
    await server.control({ do: 'pace', factor: 0 })
    const again = await openChat(server.as('elena'), botIds.mira)
    again.follow(session_id)
    // The interrupted session has to accept a new message and complete it.
    const { run_id } = await again.say('plain', session_id)
    expect((await again.ended(session_id, run_id)).status).toBe('completed')
  },
)

test('a background task that the restart cuts off still reports its end', async () => {
  const chat = await openChat(server.as('elena'), botIds.mira)
  const { session_id, run_id } = await chat.say('background install')
  chat.follow(session_id)
  await chat.ended(session_id, run_id)

  await startAgain()
  // The second restart shows that the end is reported once: a repeated report would add a third
  // status.
  await startAgain()
  const reports = turnsOf(session_id)?.filter(({ role }) => role === 'system')
  expect(reports?.map(({ background_task }) => background_task?.status)).toEqual(['running', 'completed'])
})

test('a payment that was taken just before the restart is booked', async () => {
  // A function, because the books read before the restart belong to the old server's state.
  const booksNow = () => allBooks(server.state).get(NORTHWIND)!
  const books = booksNow()
  const { invoice } = books.invoices[0]!
  const card = books.cards[0]!
  const order = { channel: card.channel, invoiceId: invoice.invoice_id, isSetup: false, savesCard: false }
  capture(books, openIntent(books, order), card)

  await startAgain()
  expect(booksNow().intents.map(({ status }) => status)).toEqual(['SUCCEEDED'])
})

import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
} from 'node:fs'
import { dirname, join, posix } from 'node:path'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { bytes } from '../core/reply'
import { dataPlane, get, post } from '../core/route'
import type { State } from '../core/state'
import { pack, unpack } from '../files/archives'
import { alreadyExists, entryOf, invalidPath, onDisk, readFile, revisionOf, writeFile } from '../files/disk'
import { bots } from '../world/bots'
import { WORKSPACE_ROOT, workspacePath } from '../world/workspace'

type Caller = Pick<Call, 'state' | 'bot'>

const READ = { needs: 'workspace_read' } as const
const WRITE = { needs: 'workspace_write' } as const
const ARCHIVE_ENDING = /\.(zip|tar\.gz|tgz)$/i

function locate({ state, bot }: Caller, given: unknown, options?: { follow: boolean }) {
  if (typeof given !== 'string' || !given) throw new Failure(400, 'request.field_required', { field: 'path' })
  return { path: posix.resolve(WORKSPACE_ROOT, given), file: workspacePath(state, bot, given, options) }
}

/** Finds an entry to rename, delete or pack: anything but the root. A link stands for itself. */
function locateEntry(call: Caller, given: unknown) {
  const found = locate(call, given, { follow: false })
  if (found.path === WORKSPACE_ROOT) throw invalidPath()
  return found
}

/** A link is listed as its target, if that lies in the workspace. Undefined for an entry that has gone meanwhile. */
function listedEntry(call: Caller, path: string, file: string) {
  const own = lstatSync(file, { throwIfNoEntry: false })
  if (!own?.isSymbolicLink()) return own && entryOf(path, own)
  try {
    return entryOf(path, statSync(locate(call, path).file))
  } catch {
    return entryOf(path, own)
  }
}

/**
 * Sends a file as a download, never to be shown in place: a workspace's HTML or SVG would run with the rights of this
 * origin.
 */
const attachment = (content: Buffer, name: string) =>
  bytes(content, 'application/octet-stream', {
    'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name).replaceAll("'", '%27')}`,
    'Content-Security-Policy': 'sandbox',
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-store',
  })

export default dataPlane(
  get('/bots/{bot_id}/container/fs', READ, (call) => {
    const { path, file } = locate(call, call.query.get('path'))
    return onDisk(() => entryOf(path, statSync(file)))
  }),

  get('/bots/{bot_id}/container/fs/list', READ, async (call) => {
    const { path, file } = locate(call, call.query.get('path'))
    const names = await onDisk(() => readdirSync(file))
    return {
      path,
      entries: names.flatMap((name) => listedEntry(call, `${path}/${name}`, join(file, name)) ?? []),
    }
  }),

  get('/bots/{bot_id}/container/fs/read', READ, async (call) => {
    const { path, file } = locate(call, call.query.get('path'))
    const content = await onDisk(() => readFile(file))
    return { path, content: content.toString('utf8'), revision: revisionOf(content), size: content.length }
  }),

  get('/bots/{bot_id}/container/fs/download', READ, (call) => {
    const { path, file } = locate(call, call.query.get('path'))
    const name = posix.basename(path)
    return onDisk(async () =>
      statSync(file).isDirectory()
        ? attachment(await pack(file, ['.']), `${name}.tar.gz`)
        : attachment(readFile(file), name),
    )
  }),

  post('/bots/{bot_id}/container/fs/archive', READ, (call) => {
    const { paths } = call.body<{ paths: unknown }>('paths')
    if (!Array.isArray(paths) || paths.length === 0) throw invalidPath()
    const names = paths.map((given) => posix.relative(WORKSPACE_ROOT, locateEntry(call, given).path))
    const root = locate(call, WORKSPACE_ROOT).file
    return onDisk(async () => attachment(await pack(root, names), 'selection.tar.gz'))
  }),

  post('/bots/{bot_id}/container/fs/write', WRITE, (call) => {
    const { path, content, expectedRevision } = call.body('path')
    if (typeof content !== 'string') throw new Failure(400, 'request.field_required', { field: 'content' })
    const { file } = locate(call, path)
    return onDisk(() => {
      if (expectedRevision && (!existsSync(file) || revisionOf(readFile(file)) !== expectedRevision)) {
        throw new Failure(409, 'workspace_file.revision_conflict')
      }
      writeFile(file, content)
      return { revision: revisionOf(content) }
    })
  }),

  post('/bots/{bot_id}/container/fs/upload', WRITE, async (call) => {
    const form = await call.form()
    const sent = form.get('file')
    if (!(sent instanceof Blob)) throw new Failure(400, 'request.field_required', { field: 'file' })
    const content = new Uint8Array(await sent.arrayBuffer())
    await onDisk(() => writeFile(locate(call, form.get('path')).file, content))
  }),

  post('/bots/{bot_id}/container/fs/mkdir', WRITE, async (call) => {
    await onDisk(() => mkdirSync(locate(call, call.body('path').path).file, { recursive: true }))
  }),

  post('/bots/{bot_id}/container/fs/rename', WRITE, (call) => {
    const { oldPath, newPath } = call.body('oldPath', 'newPath')
    const from = locateEntry(call, oldPath).file
    const to = locateEntry(call, newPath).file
    return onDisk(() => {
      lstatSync(from)
      if (from === to) return
      if (lstatSync(to, { throwIfNoEntry: false })) throw alreadyExists()
      mkdirSync(dirname(to), { recursive: true })
      renameSync(from, to)
    })
  }),

  post('/bots/{bot_id}/container/fs/delete', WRITE, (call) => {
    const { path, recursive } = call.body('path')
    const { file } = locateEntry(call, path)
    return onDisk(() => {
      if (lstatSync(file).isDirectory() && !recursive) rmdirSync(file)
      else rmSync(file, { recursive: true })
    })
  }),

  post('/bots/{bot_id}/container/fs/extract', WRITE, (call) => {
    const { path, file } = locate(call, call.body('path').path)
    if (!ARCHIVE_ENDING.test(path)) throw new Failure(400, 'workspace.archive_invalid')
    const folder = locateEntry(call, path.replace(ARCHIVE_ENDING, '')).file
    return onDisk(() => unpack(path, readFile(file), folder))
  }),
)

type FileCommand = { bot: string; path: string; content?: string | null; base64?: string }

/**
 * For tests: `{"do": "file", "bot": "atlas", "path": "/data/a.txt", ...}` changes a file from outside: `content` or
 * `base64` writes it, `content: null` deletes it. It answers with the file's text, null when there is no such file.
 */
export const commands = {
  file({ bot: name, path, content, base64 }: FileCommand, state: State) {
    const bot = [...bots(state).values()].find((item) => item.name === name || item.id === name)
    if (!bot) throw new Error(`no bot "${name}"`)
    const file = workspacePath(state, bot, path)
    if (content === null) rmSync(file, { recursive: true, force: true })
    else if (content !== undefined) writeFile(file, content)
    else if (base64 !== undefined) writeFile(file, Buffer.from(base64, 'base64'))
    return { content: existsSync(file) ? readFile(file).toString('utf8') : null }
  },
}

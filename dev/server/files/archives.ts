/** Packs files of a workspace, and unpacks archives without trusting what is in them. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { unzipSync } from 'fflate'
import { create, Parser } from 'tar'
import { Failure } from '../core/failure'

/** A folder has no content. */
type Member = { path: string; content?: Uint8Array }

const MAX_UNPACKED_BYTES = 512 * 1024 ** 2
const invalid = () => new Failure(400, 'workspace.archive_invalid')

/** Packs files of a folder. A link is packed as a link, never as its target. */
export const pack = (folder: string, names: string[]): Promise<Buffer> =>
  // A name that begins with "@" would be read as another archive to copy from.
  create(
    { cwd: folder, gzip: true, portable: true },
    names.map((name) => name.replace(/^@/, './@')),
  ).concat()

export function zipMembers(archive: Buffer): Member[] {
  let total = 0
  const files = unzipSync(archive, {
    filter({ originalSize }) {
      total += originalSize
      if (total > MAX_UNPACKED_BYTES) throw invalid()
      return true
    },
  })
  return Object.entries(files).map(([path, content]) => (path.endsWith('/') ? { path } : { path, content }))
}

/** Links and devices are left out. */
function tarMembers(archive: Buffer): Promise<Member[]> {
  const members: Member[] = []
  return new Promise((resolve, reject) => {
    const parser = new Parser({
      strict: true,
      onReadEntry(entry) {
        const chunks: Buffer[] = []
        entry.on('data', (chunk: Buffer) => chunks.push(chunk))
        entry.on('end', () => {
          if (entry.type === 'Directory') members.push({ path: entry.path })
          if (entry.type === 'File') members.push({ path: entry.path, content: Buffer.concat(chunks) })
        })
      },
    })
    parser.on('error', reject)
    parser.on('end', () => resolve(members))
    parser.end(gunzipSync(archive, { maxOutputLength: MAX_UNPACKED_BYTES }))
  })
}

export const leavesItsFolder = ({ path }: Member) =>
  /^([/\\]|\w:)|\0/.test(path) || path.split(/[/\\]/).includes('..')

/** Unpacks an archive into a new folder. An archive with a member that would lie outside is refused as a whole. */
export async function unpack(name: string, archive: Buffer, folder: string) {
  let members: Member[]
  try {
    members = /\.zip$/i.test(name) ? zipMembers(archive) : await tarMembers(archive)
  } catch {
    throw invalid()
  }
  if (members.some(leavesItsFolder)) throw invalid()
  mkdirSync(folder)
  for (const { path, content } of members) {
    const target = join(folder, path)
    mkdirSync(content ? dirname(target) : target, { recursive: true })
    if (content) writeFileSync(target, content)
  }
}

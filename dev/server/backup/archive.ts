/** A backup as a zip file: a manifest, and beside it either the files or, with a passphrase, one sealed zip of them. */
import { createCipheriv, createDecipheriv, createHash, randomBytes, scryptSync } from 'node:crypto'
import { zipSync } from 'fflate'
import { Failure } from '../core/failure'
import { leavesItsFolder, zipMembers } from '../files/archives'

export type Files = Map<string, Uint8Array>
export type Opened = { kind: 'open'; files: Files } | { kind: 'locked' } | { kind: 'foreign' }

const MANIFEST = 'manifest.json'
const SEALED = 'sealed.bin'
const FORMAT = 'tavro-bot-backup'
const VERSION = 1

export const damaged = () => new Failure(400, 'bot_backup.bundle_invalid')
export const jsonFile = (value: unknown) => Buffer.from(JSON.stringify(value, null, 2))

export function readJson(file: Uint8Array): unknown {
  try {
    return JSON.parse(Buffer.from(file).toString())
  } catch {
    throw damaged()
  }
}

const zip = (files: Files) => Buffer.from(zipSync(Object.fromEntries(files)))

function unzip(archive: Buffer): Files {
  try {
    const members = zipMembers(archive)
    if (members.some(leavesItsFolder)) throw damaged()
    return new Map(members.flatMap(({ path, content }) => (content ? [[path, content]] : [])))
  } catch {
    throw damaged()
  }
}

/** 16 bytes of salt, 12 of nonce and 16 of tag come before the cipher text. */
function seal(plain: Buffer, passphrase: string): Buffer {
  const [salt, nonce] = [randomBytes(16), randomBytes(12)]
  const cipher = createCipheriv('aes-256-gcm', scryptSync(passphrase, salt, 32), nonce)
  const text = Buffer.concat([cipher.update(plain), cipher.final()])
  return Buffer.concat([salt, nonce, cipher.getAuthTag(), text])
}

function unseal(sealed: Uint8Array, passphrase: string): Buffer | undefined {
  try {
    const key = scryptSync(passphrase, sealed.subarray(0, 16), 32)
    const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(16, 28))
    decipher.setAuthTag(sealed.subarray(28, 44))
    return Buffer.concat([decipher.update(sealed.subarray(44)), decipher.final()])
  } catch {
    // The tag does not match: another passphrase sealed it.
    return undefined
  }
}

/** The zip reader ignores checksums, so the manifest carries one of all other files. */
function digestOf(files: Files): string {
  const hash = createHash('sha256')
  for (const [path, content] of files) if (path !== MANIFEST) hash.update(path).update(content)
  return hash.digest('hex')
}

export function writeArchive(files: Files, passphrase?: string): Buffer {
  const content: Files = passphrase ? new Map([[SEALED, seal(zip(files), passphrase)]]) : files
  return zip(
    new Map([
      [MANIFEST, jsonFile({ format: FORMAT, version: VERSION, digest: digestOf(content) })],
      ...content,
    ]),
  )
}

export function openArchive(archive: Buffer, passphrase?: string): Opened {
  const files = unzip(archive)
  const manifest = files.get(MANIFEST)
  const { format, version, digest } = Object(manifest && readJson(manifest)) as Record<string, unknown>
  if (format !== FORMAT) return { kind: 'foreign' }
  if (version !== VERSION || digest !== digestOf(files)) throw damaged()
  const sealed = files.get(SEALED)
  if (!sealed) return { kind: 'open', files }
  const plain = passphrase ? unseal(sealed, passphrase) : undefined
  return plain ? { kind: 'open', files: unzip(plain) } : { kind: 'locked' }
}

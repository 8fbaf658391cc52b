import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

const FORMAT = 1

/** The form of values that JSON can't hold: `{ "$kind": ..., "of": ... }`. */
type Tagged =
  | { $kind: 'map' | 'record'; of: [string, unknown][] }
  | { $kind: 'set'; of: unknown[] }
  | { $kind: 'bytes' | 'date' | 'number'; of: string }

const isTagged = (value: unknown): value is Tagged =>
  typeof value === 'object' && value !== null && '$kind' in value

function tag(this: Record<string, unknown>, key: string, written: unknown) {
  // A Buffer or a Date has been through its `toJSON` when it gets here.
  const value = this[key]
  if (value instanceof Map) return { $kind: 'map', of: [...value] }
  if (value instanceof Set) return { $kind: 'set', of: [...value] }
  if (value instanceof Uint8Array) return { $kind: 'bytes', of: Buffer.from(value).toString('base64') }
  if (value instanceof Date) return { $kind: 'date', of: written }
  if (typeof value === 'number' && !Number.isFinite(value)) return { $kind: 'number', of: String(value) }
  // A client's own metadata may use the tag's name.
  if (isTagged(value)) return { $kind: 'record', of: Object.entries(value) }
  return written
}

function untag(_key: string, value: unknown) {
  if (!isTagged(value)) return value
  switch (value.$kind) {
    case 'map':
      return new Map(value.of)
    case 'set':
      return new Set(value.of)
    case 'bytes':
      return Buffer.from(value.of, 'base64')
    case 'date':
      return new Date(value.of)
    case 'number':
      return Number(value.of)
    case 'record':
      return Object.fromEntries(value.of)
  }
}

export type Slices = Map<string, unknown>

/** The named slices in one file that only its owner can read. Functions are left out. */
export class Snapshot {
  #written = ''

  constructor(
    readonly file: string,
    readonly log: (line: string) => void,
  ) {}

  /** Empty when there is no file. A damaged one is moved aside, so that the next write doesn't destroy it. */
  read(): Slices {
    if (!existsSync(this.file)) return new Map()
    const text = readFileSync(this.file, 'utf8')
    try {
      const { format, slices } = JSON.parse(text, untag) as { format?: unknown; slices?: unknown }
      if (format !== FORMAT || !(slices instanceof Map)) throw new Error('unknown format')
      return slices
    } catch (error) {
      const aside = `${this.file}.unreadable-${Date.now()}`
      renameSync(this.file, aside)
      this.log(`[snapshot] can't be read (${(error as Error).message}): kept as ${aside}, starting anew`)
      return new Map()
    }
  }

  write(slices: Slices) {
    try {
      const text = JSON.stringify({ format: FORMAT, slices }, tag)
      if (text === this.#written) return
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 })
      // A crash halfway through leaves the former file whole.
      writeFileSync(`${this.file}.new`, text, { mode: 0o600 })
      renameSync(`${this.file}.new`, this.file)
      this.#written = text
    } catch (error) {
      this.log(`[snapshot] can't be written: ${(error as Error).message}`)
    }
  }
}

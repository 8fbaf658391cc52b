import { spawn } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { SecureStorage } from '..'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
/** Long enough for the user to unlock the keyring. */
const KEYRING_TIMEOUT_MS = 30_000

/** Encrypts with the key that `findKey` answers. Decrypting fails for text that was altered or has another key. */
export function createSecureStorage(findKey: () => Uint8Array | undefined): SecureStorage {
  function key() {
    const found = findKey()
    if (!found) throw new Error('secure storage is unavailable')
    return found
  }
  return {
    isAvailable: () => findKey() !== undefined,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv(CIPHER, key(), nonce)
      const sealed = [cipher.update(text, 'utf8'), cipher.final()]
      return Buffer.concat([nonce, cipher.getAuthTag(), ...sealed])
    },
    decrypt(bytes) {
      const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      })
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
      const sealed = bytes.subarray(NONCE_BYTES + TAG_BYTES)
      return Buffer.concat([decipher.update(sealed), decipher.final()]).toString('utf8')
    },
  }
}

export const newKey = () => randomBytes(KEY_BYTES)

interface Outcome {
  code: number | null
  output: string
  errors: string
}

interface Keyring {
  read(): Promise<Outcome>
  isMissing(outcome: Outcome): boolean
  store(secret: string): Promise<Outcome>
}

/**
 * Commands of the system's keyrings. The secret goes through their input, since every user can see a program's
 * arguments.
 */
const KEYRINGS: Partial<Record<NodeJS.Platform, Keyring>> = {
  linux: {
    read: () => run('secret-tool', ['lookup', 'application', 'tavro']),
    isMissing: ({ code, errors }) => code === 1 && errors === '',
    store: (secret) =>
      run('secret-tool', ['store', '--label=Tavro Safe Storage', 'application', 'tavro'], secret),
  },
  darwin: {
    read: () => run('security', ['find-generic-password', '-a', 'Tavro', '-s', 'Tavro Safe Storage', '-w']),
    isMissing: ({ code }) => code === 44,
    store: (secret) =>
      run('security', ['-i'], `add-generic-password -a Tavro -s "Tavro Safe Storage" -w ${secret}\n`),
  },
}

/** The key that the system's keyring keeps for this user, made at first use. Undefined where there is no keyring. */
export async function keyFromKeyring(): Promise<Uint8Array | undefined> {
  const keyring = KEYRINGS[process.platform]
  if (!keyring) return undefined
  try {
    let found = await keyring.read()
    if (keyring.isMissing(found)) {
      await keyring.store(newKey().toString('base64'))
      found = await keyring.read()
    }
    const key = Buffer.from(found.output.trim(), 'base64')
    return found.code === 0 && key.length === KEY_BYTES ? key : undefined
  } catch {
    return undefined
  }
}

function run(command: string, args: string[], input = ''): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const program = spawn(command, args, { timeout: KEYRING_TIMEOUT_MS })
    let output = ''
    let errors = ''
    program.stdout.on('data', (text) => (output += String(text)))
    program.stderr.on('data', (text) => (errors += String(text)))
    program.once('error', reject)
    program.once('close', (code) => resolve({ code, output, errors }))
    program.stdin.on('error', () => {}) // The program ended without reading its input.
    program.stdin.end(input)
  })
}

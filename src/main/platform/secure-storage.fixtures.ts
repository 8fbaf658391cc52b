import type { SecureStorage } from '.'

/** Encodes texts instead of encrypting them. Decrypting fails for a text of another user. */
export function fakeSecureStorage(user = 'elena'): SecureStorage & { isUnlocked: boolean } {
  const mark = `${user}:`
  return {
    isUnlocked: true,
    isAvailable() {
      return this.isUnlocked
    },
    encrypt: (text) => Buffer.from(mark + Buffer.from(text).toString('base64')),
    decrypt(bytes) {
      const text = Buffer.from(bytes).toString()
      if (!text.startsWith(mark)) throw new Error('not encrypted here')
      return Buffer.from(text.slice(mark.length), 'base64').toString()
    },
  }
}

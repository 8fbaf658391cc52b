import type { SecureStorage } from '.'

/** Hides texts from a careless look only; whatever another user's storage made can't be read. */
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

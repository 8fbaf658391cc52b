/** `crypto.randomUUID` exists in secure contexts only; this works on plain HTTP too. */
export function randomUUID(): string {
  const secure = globalThis.crypto as Partial<Crypto> | undefined
  if (typeof secure?.randomUUID === 'function') return secure.randomUUID()
  if (typeof secure?.getRandomValues !== 'function') {
    throw new Error('Secure random number generation is unavailable')
  }
  const bytes = secure.getRandomValues(new Uint8Array(16))
  // The upper half of byte 6 becomes the version, 4, and the lower half stays random: 0xff turns
  // into 0x4f.
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  // The top two bits become 10, so this group begins with 8, 9, a or b.
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  // Without the padding a byte of 5 would give one digit, and the groups below would shift.
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

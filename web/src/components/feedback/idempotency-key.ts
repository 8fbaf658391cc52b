import { randomUUID } from '@/utils/random-uuid'

export const payloadFingerprint = (fields: Record<string, string | undefined>, files: readonly File[]) =>
  JSON.stringify({ fields, files: files.map((file) => [file.name, file.size, file.lastModified, file.type]) })

/** The same content keeps its request id until it has arrived, so the server recognises a repeat. */
export function createIdempotencyKey(generate: () => string = randomUUID) {
  let held: { key: string; fingerprint: string } | undefined
  return {
    forPayload(fingerprint: string): string {
      if (held?.fingerprint !== fingerprint) held = { key: generate(), fingerprint }
      return held.key
    },
    reset() {
      held = undefined
    },
  }
}

import type { McpOAuthStatus } from '@tavro/sdk'
import { asRecord, asText } from '@/utils/records'

const POLL_MS = 2000
const TIME_LIMIT_MS = 120_000

export type SignInEnd =
  { kind: 'authorized' } | { kind: 'abandoned' } | { kind: 'failed'; text?: string; cause?: unknown }

interface SignInWait {
  /** Undefined when the system's browser shows the sign-in. */
  popup: Window | undefined
  readStatus: () => Promise<McpOAuthStatus | undefined>
  signal: AbortSignal
}

/** An expired token is still stored while the user signs in again, and must not pass for the new one. */
export const isAuthorized = (status: McpOAuthStatus | undefined) => !!status?.has_token && !status.expired

/** Ends with whichever comes first: the popup's message, a stored token, a closed popup or the time limit. */
export function waitForSignIn({ popup, readStatus, signal }: SignInWait): Promise<SignInEnd> {
  if (signal.aborted) return Promise.resolve({ kind: 'abandoned' })
  return new Promise((resolve) => {
    const deadline = Date.now() + TIME_LIMIT_MS
    const timer = setInterval(poll, POLL_MS)
    const abandon = () => end({ kind: 'abandoned' })
    window.addEventListener('message', onMessage)
    signal.addEventListener('abort', abandon)

    function end(result: SignInEnd) {
      clearInterval(timer)
      window.removeEventListener('message', onMessage)
      signal.removeEventListener('abort', abandon)
      resolve(result)
    }

    function onMessage({ origin, source, data }: MessageEvent<unknown>) {
      const { type, status, error, requestId, traceId } = asRecord(data)
      if (!popup || source !== popup || origin !== window.location.origin || type !== 'mcp-oauth-callback')
        return
      if (status === 'success') end({ kind: 'authorized' })
      else end({ kind: 'failed', text: asText(error), cause: { requestId, traceId } })
    }

    async function poll() {
      // Checked before the read, so that the last read still finds a token stored just before the popup closed.
      const isLastChance = popup?.closed || Date.now() > deadline
      try {
        if (isAuthorized(await readStatus())) end({ kind: 'authorized' })
        else if (isLastChance) end({ kind: 'failed' })
      } catch (cause) {
        if (isLastChance) end({ kind: 'failed', cause })
      }
    }
  })
}

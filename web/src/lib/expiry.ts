/** What the clocks may seem apart when they agree: the header names whole seconds, and an answer takes its time. */
const TOLERANCE_MS = 10_000

/**
 * When the code, key or session of an answer expires by this computer's clock, which may be hours away from the server's.
 * NaN without a date.
 */
export function expiryByOwnClock({ expires_at }: { expires_at?: string }, response?: Response): number {
  const difference = Date.now() - Date.parse(response?.headers.get('Date') ?? '')
  return Date.parse(expires_at ?? '') + (Math.abs(difference) > TOLERANCE_MS ? difference : 0)
}

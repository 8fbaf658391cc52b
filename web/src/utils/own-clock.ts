/** The header names whole seconds, and an answer takes a moment to arrive. */
const LEAST_DIFFERENCE_MS = 10_000

/**
 * When something ends that the server has dated, by this computer's clock, which may be hours away from the server's.
 * NaN without a date.
 */
export function endByOwnClock({ expires_at }: { expires_at?: string }, response?: Response): number {
  const difference = Date.now() - Date.parse(response?.headers.get('Date') ?? '')
  return Date.parse(expires_at ?? '') + (Math.abs(difference) > LEAST_DIFFERENCE_MS ? difference : 0)
}

/**
 * Notices a socket that died without a close, as after sleep or a change of network. The protocol has no ping, so the
 * only sign is silence while an answer is due.
 */

/** Longer than a slow server takes for an answer. */
export const ANSWER_LIMIT_MS = 15_000
/**
 * The wait for an answer before a probe is sent. A busy server still answers that, so the line is known to be alive.
 */
const WAITING_PROBE_MS = 4000
/** After this much silence, a probe tests the line. */
const IDLE_PROBE_MS = 30_000
/** The slowest upload that still counts as a living connection: 80 kbit/s. */
const SLOWEST_BYTES_PER_MS = 10
/** A request of this size may keep its answer waiting noticeably. */
const LARGE_REQUEST_BYTES = 20_000
const LONGEST_PATIENCE = 8

export const uploadAllowanceMs = (bytes: number) => Math.ceil(bytes / SLOWEST_BYTES_PER_MS)

export interface LineWatchDeps {
  /** The size of the transmitted requests that have no answer yet; 0 without any. */
  unansweredBytes: () => number
  /** Sends a small frame that the server always answers; false when there is none to send. */
  probe: () => boolean
  onDead: () => void
}

export function createLineWatch({ unansweredBytes, probe, onDead }: LineWatchDeps) {
  let limitTimer: ReturnType<typeof setTimeout> | undefined
  let probeTimer: ReturnType<typeof setTimeout> | undefined
  let isWaiting = false
  /** Lengthens the wait. Doubles with each socket in a row that stayed silent: a huge answer may be slow to arrive. */
  let patience = 1

  function stop() {
    clearTimeout(limitTimer)
    clearTimeout(probeTimer)
    isWaiting = false
  }

  function awaitAnswer(uploadBytes: number) {
    stop()
    isWaiting = true
    probeTimer = setTimeout(probe, WAITING_PROBE_MS)
    limitTimer = setTimeout(giveUp, ANSWER_LIMIT_MS * patience + uploadAllowanceMs(uploadBytes))
  }

  function giveUp() {
    stop()
    patience = Math.min(2 * patience, LONGEST_PATIENCE)
    onDead()
  }

  /** Starts the timers anew at a sign of life. */
  function restart() {
    stop()
    const bytes = unansweredBytes()
    if (bytes > 0) awaitAnswer(bytes)
    else probeTimer = setTimeout(probe, IDLE_PROBE_MS)
  }

  return {
    opened: restart,
    heard() {
      patience = 1
      restart()
    },
    /** Called before a frame that the server answers is transmitted. */
    asking(bytes: number) {
      // An upload is as silent as a dead line. The probe goes first, and its answer grants the time for the upload.
      if (bytes >= LARGE_REQUEST_BYTES) {
        if (!probe()) awaitAnswer(unansweredBytes() + bytes)
      } else if (!isWaiting) awaitAnswer(bytes)
    },
    stop,
  }
}

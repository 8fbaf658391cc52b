import { randomUUID } from '@/utils/random-uuid'
import type { QueueMode } from './composer-action'

export interface SessionQueueSubmission {
  key: string
  invocationId: string
  /** The submission failed without a refusal, so the server may have stored it. */
  isUnanswered?: boolean
}

export const submissionKey = (botId: string, sessionId: string, mode: QueueMode, text: string) =>
  JSON.stringify([botId, sessionId, mode, text])

/** Lets one queue submission through at a time, and gives a repeated one the id of the attempt that failed. */
export class SessionQueueSubmissionGate {
  active?: SessionQueueSubmission = undefined
  retry?: SessionQueueSubmission = undefined

  constructor(readonly createInvocationId: () => string = randomUUID) {}

  get pending() {
    return this.active !== undefined
  }

  begin(botId: string, sessionId: string, mode: QueueMode, text: string) {
    if (this.active) return undefined
    const key = submissionKey(botId, sessionId, mode, text)
    this.active = this.retry?.key === key ? this.retry : { key, invocationId: this.createInvocationId() }
    return this.active
  }

  succeed(submission: SessionQueueSubmission) {
    if (submission !== this.active) return
    this.active = undefined
    this.retry = undefined
  }

  fail(submission: SessionQueueSubmission) {
    if (submission !== this.active) return
    this.active = undefined
    this.retry = submission
  }
}

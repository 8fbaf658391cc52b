import { setTimeout as sleep } from 'node:timers/promises'

/** A fault that the control address has arranged for the next calls of one address. */
export interface Fault {
  /** `GET /api/v1/teams`; a star stands for any run of characters. */
  call: string
  times: number
  /** Milliseconds before anything else happens, or until the command `release`. */
  delay?: number | 'release'
  /** Answered in place of the handler's answer. */
  status?: number
  body?: unknown
  headers?: Record<string, string>
  /** Cuts the connection: before the handler runs, or after it did its work. */
  drop?: 'before' | 'after'
}

export class Faults {
  #armed: Fault[] = []
  #held: (() => void)[] = []

  arm(fault: Fault) {
    this.#armed.push(fault)
  }

  clear() {
    this.#armed = []
    this.release()
  }

  /** Lets the time pass that the fault takes. */
  async wait({ delay = 0 }: Fault) {
    await (delay === 'release' ? new Promise<void>((resolve) => this.#held.push(resolve)) : sleep(delay))
  }

  /** Lets the calls go on that are held, and those that are still on their way to it. */
  release() {
    for (const fault of this.#armed) if (fault.delay === 'release') fault.delay = 0
    for (const resolve of this.#held.splice(0)) resolve()
  }

  /** The fault that applies to this call, if any. Its remaining `times` go down by one. */
  take(method: string, path: string): Fault | undefined {
    const fault = this.#armed.find(({ call }) => matches(call, `${method} ${path}`))
    if (fault && --fault.times <= 0) this.#armed = this.#armed.filter((item) => item !== fault)
    return fault
  }
}

export function matches(wanted: string, call: string) {
  const pattern = wanted
    .split('*')
    .map((piece) => piece.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
    .join('.*')
  return new RegExp(`^${pattern}$`).test(call)
}

import { reactive, readonly } from 'vue'

export type ToastVariant = 'message' | 'success' | 'error' | 'info' | 'warning'

export interface ToastAction {
  label: string
  onClick: () => void
}

/** A line of text in the toast with a button that does something with it, such as copying it. */
export interface ToastTextAction {
  label: string
  ariaLabel: string
  successLabel: string
  failureLabel: string
  /** Resolves to whether it worked. */
  onClick: () => Promise<boolean>
}

export interface ToastOptions {
  /** Raising a toast again under its id replaces it in place. */
  id?: string | number
  /** Milliseconds; zero, less or infinite keeps the toast until it is dismissed. */
  duration?: number
  description?: string
  action?: ToastAction
  textAction?: ToastTextAction
}

export interface ToastRecord {
  id: string
  variant: ToastVariant
  title: string
  description?: string
  action?: ToastAction
  textAction?: ToastTextAction
  /** The store put a general heading over the caller's message. */
  autoHeading: boolean
}

interface Countdown {
  duration: number
  remaining: number
  startedAt: number
  handle?: ReturnType<typeof setTimeout>
}

const DEFAULT_DURATION = 4000
const HEADINGS: Record<ToastVariant, string> = {
  message: 'Notice',
  success: 'Success',
  error: 'Error',
  warning: 'Warning',
  info: 'Info',
}

/** Whether a message can be a heading: it is short, and free of long paths, addresses or tokens. */
function isHeadline(message: string) {
  return message.length <= 56 && !/\S{32}/.test(message)
}

export function createToastStore() {
  const toasts = reactive<ToastRecord[]>([])
  const countdowns = new Map<string, Countdown>()
  let sequence = 0

  function create(variant: ToastVariant, message: string, options: ToastOptions = {}): string {
    const id = options.id === undefined ? nextId() : String(options.id)
    const autoHeading = options.description === undefined && !isHeadline(message)
    const toast: ToastRecord = {
      id,
      variant,
      title: autoHeading ? HEADINGS[variant] : message,
      description: autoHeading ? message : options.description,
      action: options.action,
      textAction: options.textAction,
      autoHeading,
    }

    const shownAt = toasts.findIndex((shown) => shown.id === id)
    if (shownAt === -1) toasts.push(toast)
    else toasts[shownAt] = toast

    const duration = options.duration ?? DEFAULT_DURATION
    clearTimeout(countdowns.get(id)?.handle)
    countdowns.set(id, { duration, remaining: duration, startedAt: 0 })
    start(id)
    return id
  }

  function nextId() {
    sequence += 1
    return `toast-${Date.now().toString(36)}-${sequence.toString(36)}`
  }

  function start(id: string) {
    const countdown = countdowns.get(id)
    if (!countdown || !(countdown.duration > 0) || !Number.isFinite(countdown.duration)) return
    clearTimeout(countdown.handle)
    countdown.startedAt = Date.now()
    countdown.handle = setTimeout(() => dismiss(id), countdown.remaining)
  }

  function pause() {
    for (const countdown of countdowns.values()) {
      if (countdown.handle === undefined) continue
      clearTimeout(countdown.handle)
      countdown.handle = undefined
      countdown.remaining = Math.max(0, countdown.remaining - (Date.now() - countdown.startedAt))
    }
  }

  function resume() {
    for (const [id, countdown] of countdowns) if (countdown.handle === undefined) start(id)
  }

  function dismiss(id?: string | number) {
    const gone = id === undefined ? [...countdowns.keys()] : [String(id)]
    for (const key of gone) {
      clearTimeout(countdowns.get(key)?.handle)
      countdowns.delete(key)
      const shownAt = toasts.findIndex((shown) => shown.id === key)
      if (shownAt !== -1) toasts.splice(shownAt, 1)
    }
  }

  return { toasts: readonly(toasts) as readonly ToastRecord[], create, dismiss, pause, resume }
}

/** One store for the whole page: any code may raise a toast, mounted viewport or not. */
export const toastStore = createToastStore()

const raise = (variant: ToastVariant) => (message: string, options?: ToastOptions) =>
  toastStore.create(variant, message, options)

export const toast = Object.assign(raise('message'), {
  message: raise('message'),
  success: raise('success'),
  error: raise('error'),
  info: raise('info'),
  warning: raise('warning'),
  dismiss: toastStore.dismiss,
})

/** The toasts on the screen, oldest first. */
export const toasts = toastStore.toasts

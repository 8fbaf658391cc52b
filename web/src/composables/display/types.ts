export type DisplayStatus = 'idle' | 'connecting' | 'connected' | 'disconnected' | 'unavailable'

/** Keys are X11 keysyms. The button mask is RFB's: 1 left, 2 middle, 4 right, 8 wheel up, 16 wheel down. */
export type DisplayInputMessage =
  | { type: 'key'; keysym: number; down: boolean }
  | { type: 'pointer'; x: number; y: number; button_mask: number }

export type SendDisplayInput = (message: DisplayInputMessage) => void

export interface DisplayPrepareProgress {
  percent: number
  message: string
  step?: string
}

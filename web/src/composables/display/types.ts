export type DisplayStatus = 'idle' | 'connecting' | 'connected' | 'disconnected' | 'unavailable'

/** Keys travel as X11 keysyms. From its lowest bit up, the mask names the three buttons and the two wheel directions. */
export type DisplayInputMessage =
  | { type: 'key'; keysym: number; down: boolean }
  | { type: 'pointer'; x: number; y: number; button_mask: number }

export type SendDisplayInput = (message: DisplayInputMessage) => void

export interface DisplayPrepareProgress {
  percent: number
  message: string
  step?: string
}

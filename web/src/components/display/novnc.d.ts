/** The package brings no types; this is the part of it that the display pane uses. */
declare module '@novnc/novnc' {
  export default class RFB extends EventTarget {
    constructor(host: HTMLElement, socket: WebSocket)
    scaleViewport: boolean
    background: string
    focusOnClick: boolean
    viewOnly: boolean
    /** Without `down`, the key is pressed and released. */
    sendKey(keysym: number, code: string | null, down?: boolean): void
    clipboardPasteFrom(text: string): void
    disconnect(): void
  }
}

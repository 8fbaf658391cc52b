/** Modules of the page look for a window as soon as they are imported: import this one before them. */
import { Window } from 'happy-dom'

Object.assign(globalThis, { window: new Window() })

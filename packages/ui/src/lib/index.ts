export { cn, type ClassValue } from './cn'
export { heldFields } from './held-fields'
export { inPlainMarks, readFigure } from './figures'
export { replaceOnEntry } from './replace-on-entry'
export { surfaceEdgeClass } from './surface'
export {
  focusFirstStop,
  focusHeading,
  focusOnceDrawn,
  useFocusKeeper,
  useFocusSuccessor,
} from './focus-keeper'

export { cn, type ClassValue } from './cn'
export { inPlainMarks, readFigure, readNumber } from './figures'
export { replaceOnEntry } from './replace-on-entry'
export { surfaceEdgeClass } from './surface'
export {
  focusFirstStop,
  focusOnceDrawn,
  isFirstStop,
  takeFocus,
  useFocusKeeper,
  useFocusSuccessor,
} from './focus-keeper'

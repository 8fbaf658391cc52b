export { cn, type ClassValue } from './cn'
export { inPlainMarks, readFigure } from './figures'
export { surfaceEdgeClass } from './surface'

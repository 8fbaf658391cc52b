export { cn, type ClassValue } from './cn'
export { surfaceEdgeClass } from './surface'

/** The edge of a card-like surface. On dark ground the surface stands out by itself, unless `bordered` asks for an edge. */
export function surfaceEdgeClass(bordered = false): string {
  return bordered ? 'border border-border' : 'border border-border dark:border-transparent'
}

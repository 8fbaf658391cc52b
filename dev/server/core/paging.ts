/** How many items the caller asks for. */
export const limitOf = (query: URLSearchParams, usual: number) => Number(query.get('limit')) || usual

/** The items from the query's `offset` on. */
export function pageOf<Item>(items: readonly Item[], query: URLSearchParams, limit: number): Item[] {
  const offset = Number(query.get('offset')) || 0
  return items.slice(offset, offset + limit)
}

import type { UIMessage } from '@/store/chat/types'

/** Whether the tools of a reply ran on more than one computer. */
export function runsInSeveralPlaces(blocks: readonly UIMessage[]): boolean {
  const places = new Set<string>()
  for (const block of blocks) {
    const place = block.type === 'tool' && block.execution_location
    if (!place) continue
    places.add(place.kind === 'native' ? 'native' : `${place.kind}:${place.name?.trim() ?? ''}`)
  }
  return places.size > 1
}

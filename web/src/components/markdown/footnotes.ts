import { prefersReducedMotion } from '@/utils/environment'

export const referenceId = (footnote: string) => `fnref-${footnote}`
export const definitionId = (footnote: string) => `fnref--${footnote}`

/** Scrolls to a footnote or back to its mark, only within the clicked text: two replies may both have a footnote 1. */
export function scrollWithinText(event: Event, id: string) {
  const text = (event.currentTarget as Element).closest('[data-markdown]')
  const target = text?.querySelector(`#${CSS.escape(id)}`)
  target?.scrollIntoView({ behavior: prefersReducedMotion() ? 'auto' : 'smooth', block: 'nearest' })
}

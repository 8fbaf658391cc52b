import { prefersReducedMotion } from '@/utils/environment'

export const referenceId = (footnote: string) => `fnref-${footnote}`
export const definitionId = (footnote: string) => `fnref--${footnote}`

/** Two replies may both have a footnote 1: the way leads only within the text that was clicked. */
export function scrollWithinText(event: Event, id: string) {
  const text = (event.currentTarget as Element).closest('[data-markdown]')
  const target = text?.querySelector(`#${CSS.escape(id)}`)
  target?.scrollIntoView({ behavior: prefersReducedMotion() ? 'auto' : 'smooth', block: 'nearest' })
}

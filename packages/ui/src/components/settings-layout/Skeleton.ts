import { styledPart } from '../../lib/styled-part'

/** A placeholder for what is still loading; the caller's classes give it its size. */
export const Skeleton = styledPart('skeleton', 'div', 'rounded-md bg-muted')

/**
 * The look of a row of segments with a thumb that slides below the chosen one. Tab lists drawn as pills share it.
 * A segment is chosen while it carries data-active "true" or data-state "active".
 */

export const segmentTrackClass =
  'relative isolate inline-flex max-w-full flex-wrap items-center gap-0.5 rounded-md bg-segmented p-0.5 text-label'

/** Moves and resizes only while data-motion is "true"; otherwise it takes its new place at once. */
export const segmentThumbClass = [
  'pointer-events-none absolute top-0 left-0 -z-1 rounded-sm bg-segmented-thumb shadow-[0_1px_2px_oklch(20%_0.01_60/10%)]',
  'data-[motion=true]:[transition:translate_250ms_var(--ease-kit),width_250ms_var(--ease-kit),height_250ms_var(--ease-kit),scale_160ms,opacity_120ms]',
].join(' ')

export const segmentClass = [
  'relative flex h-7 min-w-0 flex-auto cursor-pointer items-center justify-center gap-1.5 rounded-sm px-3 font-medium whitespace-nowrap select-none',
  'text-muted-foreground outline-hidden transition-colors duration-100 hover:text-foreground',
  'data-[active=true]:text-foreground data-[state=active]:text-foreground',
  'before:absolute before:inset-0 before:-z-1 before:rounded-[inherit] before:transition-[background-color,scale] before:duration-100',
  'not-data-[active=true]:not-data-[state=active]:hover:before:bg-hover not-data-[active=true]:not-data-[state=active]:active:before:scale-[0.965]',
  'focus-visible:ring-2 focus-visible:ring-focus focus-visible:ring-offset-2 focus-visible:ring-offset-segmented',
  'disabled:pointer-events-none disabled:opacity-50',
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4",
].join(' ')

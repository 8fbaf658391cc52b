import { inject, onScopeDispose, provide, type InjectionKey } from 'vue'

interface HoverIntent {
  scheduleOpen: () => void
  scheduleClose: () => void
  cancelClose: () => void
}
const HOVER_CARD: InjectionKey<HoverIntent> = Symbol('hover-card')

/** The two timers of a hover card: it opens when the pointer rests, and waits while the pointer crosses over to it. */
export function provideHoverIntent(options: {
  isOpen: () => boolean
  setOpen: (open: boolean) => void
  openDelay: () => number
  closeDelay: () => number
}) {
  let opening: ReturnType<typeof setTimeout> | undefined
  let closing: ReturnType<typeof setTimeout> | undefined

  function cancel() {
    clearTimeout(opening)
    clearTimeout(closing)
  }

  provide(HOVER_CARD, {
    scheduleOpen() {
      clearTimeout(closing)
      if (options.isOpen()) return
      clearTimeout(opening)
      opening = setTimeout(() => options.setOpen(true), options.openDelay())
    },
    scheduleClose() {
      cancel()
      closing = setTimeout(() => options.setOpen(false), options.closeDelay())
    },
    cancelClose: () => clearTimeout(closing),
  })
  onScopeDispose(cancel)
}

export function useHoverIntent(): HoverIntent {
  const intent = inject(HOVER_CARD, undefined)
  if (!intent) throw new Error('HoverCard parts must be used inside <HoverCard>')
  return intent
}

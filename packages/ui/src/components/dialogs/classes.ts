/**
 * The opening and closing of a card in the middle of the window. It lets go of the animation once it is open: held on to,
 * it can leave the card unpainted in Chromium.
 */
export const dialogMotionClass =
  '[--motion-duration:100ms] [--motion-scale:0.98] data-[state=open]:animate-enter data-[state=open]:[animation-fill-mode:backwards] data-[state=closed]:animate-exit'
export const scrimClass =
  'fixed inset-0 z-overlay bg-scrim [--motion-duration:100ms] data-[state=open]:animate-enter data-[state=closed]:animate-exit'
export const dialogCardClass =
  'border border-border-menu bg-card text-card-foreground shadow-modal outline-hidden'

/** Keeps a title out from under the close button in the corner. */
export const clearOfCloseButtonClass =
  '**:data-[slot=dialog-header]:px-6 sm:**:data-[slot=dialog-header]:pl-0'

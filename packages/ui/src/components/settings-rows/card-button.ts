/** A card that is a button as a whole. The translucent hover fill lies on the card's own colour. */
export const cardButtonClass =
  'min-w-0 cursor-pointer rounded-menu-shell text-card-foreground outline-hidden enabled:hover:bg-[linear-gradient(var(--hover),var(--hover))] focus-visible:ring-2 focus-visible:ring-focus'

/** Text under a control that says what is wrong with it. */
export const errorTextClass = 'flex items-start gap-1.5 text-label leading-snug text-destructive'

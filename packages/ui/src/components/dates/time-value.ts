/** The digits the user typed, two at most; those of an Asian input method count as well. */
export function typedDigits(text: string) {
  return text.normalize('NFKC').replace(/\D/g, '').slice(0, 2)
}

/** A whole number between 0 and `max`. */
export function withinClock(value: number, max: number) {
  return Math.min(Math.max(Math.round(value) || 0, 0), max)
}

export function twoDigits(value: number) {
  return String(value).padStart(2, '0')
}

/**
 * The next text after `current`, round the end of the list, that begins with what was typed. One letter typed again
 * and again means the next text each time.
 */
export function nextMatch(texts: readonly string[], typed: string, current: number): number | undefined {
  const letters = [...typed.toLowerCase()]
  const wanted = letters.every((letter) => letter === letters[0]) ? (letters[0] ?? '') : typed.toLowerCase()
  const start = wanted.length === 1 ? current + 1 : Math.max(current, 0)
  for (let step = 0; step < texts.length; step++) {
    const index = (start + step) % texts.length
    if (texts[index]!.toLowerCase().startsWith(wanted)) return index
  }
  return undefined
}

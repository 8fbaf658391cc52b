/** Converts a command and its arguments into one line of text, and back. */
const NEEDS_QUOTES = /[\s'"\\$&;|<>*?()[\]{}!`#]/

/** Never fails: an open quote takes the rest of the line, and a backslash at its end stands for itself. */
export function splitShellWords(input: string): string[] {
  const words: string[] = []
  /** Undefined between two words; an empty text once a quote has opened. */
  let word: string | undefined
  let quote: string | undefined
  let isEscaped = false

  for (const character of input) {
    if (isEscaped) {
      // The end of a line, in a command that was copied over several: a field of one line has a blank there.
      if (word === '' && !quote && /\s/.test(character)) word = undefined
      else word += character
      isEscaped = false
    } else if (character === '\\' && quote !== "'") {
      word ??= ''
      isEscaped = true
    } else if (quote) {
      if (character === quote) quote = undefined
      else word += character
    } else if (character === "'" || character === '"') {
      word ??= ''
      quote = character
    } else if (!/\s/.test(character)) {
      word = (word ?? '') + character
    } else if (word !== undefined) {
      words.push(word)
      word = undefined
    }
  }
  if (isEscaped) word += '\\'
  return word === undefined ? words : [...words, word]
}

export function quoteShellWord(value: string): string {
  if (value && !NEEDS_QUOTES.test(value)) return value
  return `'${value.replaceAll("'", String.raw`'\''`)}'`
}

export function joinShellWords(command: string, args: readonly string[]): string {
  const program = command.trim()
  const isLine = args.length === 0 && isWholeLine(program)
  const first = isLine || !program ? program : quoteShellWord(program)
  return [first, ...args.map(quoteShellWord)].filter(Boolean).join(' ')
}

/**
 * Whether a stored command has its arguments with it: older records hold "npx -y tool", while "/opt/my tools/run" is a
 * path with a blank.
 */
function isWholeLine(command: string): boolean {
  const [program = '', ...rest] = splitShellWords(command)
  const isPath = (word: string) => /[/\\]/.test(word)
  return !isPath(program) && rest.some((word) => word.startsWith('-') || !isPath(word))
}

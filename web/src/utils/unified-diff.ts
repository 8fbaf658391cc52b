/** Reads unified diffs. */

export type DiffRow = { kind: 'add' | 'remove' | 'context'; lineNumber: number; text: string }
export type DiffFileSegment = { oldPath: string; newPath: string; diff: string }
/** Characters [start, end) of a row's text. */
export type InlineRange = { start: number; end: number }

/**
 * Captures where the hunk starts on the old and the new side; the pattern below captures how many
 * lines it has on each.
 */
const HUNK_START = /@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/
const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/

export function linesOf(text: string): string[] {
  const lines = text.split('\n')
  // Drops only the piece after the last line break: "a\n\n" still gives "a" and an empty line.
  if (lines.at(-1) === '') lines.pop()
  return lines
}

export function parseUnifiedDiffRows(diffText: string): DiffRow[] {
  const rows: DiffRow[] = []
  let oldLine = 1
  let newLine = 1
  let inHunk = false
  for (const line of linesOf(diffText)) {
    if (line.startsWith('@@')) {
      inHunk = true
      const [, oldStart, newStart] = HUNK_START.exec(line) ?? []
      // With a header that can't be read, the numbers simply run on from the lines before.
      if (oldStart && newStart) [oldLine, newLine] = [Number(oldStart), Number(newStart)]
    } else if (line.startsWith('\\') || (!inHunk && /^(?:---|\+\+\+) /.test(line))) {
      // File headers are skipped only before the first hunk. Later, "--- x" is a removed line "--
      // x", so a diff of several files has to be split first.
      continue
    } else if (line.startsWith('-')) {
      rows.push({ kind: 'remove', lineNumber: oldLine++, text: line.slice(1) })
    } else if (line.startsWith('+')) {
      rows.push({ kind: 'add', lineNumber: newLine++, text: line.slice(1) })
    } else {
      // A context line shows its new number but moves both counters on. An empty line that lost
      // its leading space is kept as empty context.
      rows.push({ kind: 'context', lineNumber: newLine++, text: line.replace(/^ /, '') })
      oldLine++
    }
  }
  return rows
}

/** What changed inside the changed lines: each removed line is compared with the added one in its place. */
export function computeInlineRanges(rows: readonly DiffRow[]): Map<number, InlineRange> {
  // Keyed by the index in `rows`; a row without an entry has nothing to mark.
  const ranges = new Map<number, InlineRange>()
  const mark = (row: number, start: number, end: number) => {
    if (start < end) ranges.set(row, { start, end })
  }
  const endOfRun = (kind: DiffRow['kind'], from: number) => {
    let end = from
    while (rows[end]?.kind === kind) end++
    return end
  }

  for (let start = 0; start < rows.length;) {
    if (rows[start]!.kind === 'context') {
      start++
      continue
    }
    // A block is a run of removed lines and the added lines right after it. If additions come
    // first, the removed run is empty, and the removals behind them start a block of their own.
    const added = endOfRun('remove', start)
    const end = endOfRun('add', added)
    // Three removed lines and one added line make one pair; the other two removed lines are marked
    // as a whole.
    const pairs = Math.min(added - start, end - added)
    for (let index = start; index < end; index++) {
      const place = index < added ? index - start : index - added
      const text = rows[index]!.text
      if (place >= pairs) mark(index, 0, text.length)
      else {
        const other = rows[index < added ? added + place : start + place]!.text
        const { prefix, suffix } = commonEnds(text, other)
        mark(index, prefix, text.length - suffix)
      }
    }
    start = end
  }
  return ranges
}

function commonEnds(a: string, b: string) {
  const shorter = Math.min(a.length, b.length)
  let prefix = 0
  while (prefix < shorter && a[prefix] === b[prefix]) prefix++
  let suffix = 0
  // The suffix may not reach into the prefix. For "aa" and "aaa" the prefix is 2, so the suffix
  // stays 0 and the added line is marked from 2 to 3.
  while (suffix < shorter - prefix && a.at(-1 - suffix) === b.at(-1 - suffix)) suffix++
  return { prefix, suffix }
}

/** The files of a diff, or none if any line of it can't be accounted for. */
export function splitUnifiedDiffFiles(diffText: string): DiffFileSegment[] {
  const lines = linesOf(diffText)
  const files: DiffFileSegment[] = []
  for (let at = 0; at < lines.length;) {
    const start = at
    const [oldHeader = '', newHeader = ''] = lines.slice(at, at + 2)
    if (!oldHeader.startsWith('--- ') || !newHeader.startsWith('+++ ')) return []
    at += 2
    // The counts in the header decide where a hunk ends, because a removed line can look just like
    // the header of the next file.
    while (lines[at]?.startsWith('@@')) {
      const end = endOfHunk(lines, at)
      if (end === undefined) return []
      at = end
    }
    files.push({
      oldPath: pathOf(oldHeader, 'a/'),
      newPath: pathOf(newHeader, 'b/'),
      diff: lines.slice(start, at).join('\n'),
    })
  }
  return files
}

function endOfHunk(lines: readonly string[], header: number): number | undefined {
  const counts = HUNK_HEADER.exec(lines[header]!)
  if (!counts) return undefined
  // A header without a count means one line, as in "@@ -1 +1 @@".
  let oldLeft = Number(counts[1] ?? 1)
  let newLeft = Number(counts[2] ?? 1)
  let at = header + 1
  while (oldLeft > 0 || newLeft > 0) {
    const line = lines[at++]
    if (line === undefined) return undefined
    // The note about a missing newline belongs to neither side, so it isn't counted.
    if (line.startsWith('\\')) continue
    if (!line.startsWith('+')) oldLeft--
    if (!line.startsWith('-')) newLeft--
    // The line belongs to a side that is already complete, such as a context line when only an
    // added one is left.
    if (oldLeft < 0 || newLeft < 0) return undefined
  }
  // The note can also follow the last counted line, where the loop above has already stopped.
  while (lines[at]?.startsWith('\\')) at++
  return at
}

function pathOf(header: string, prefix: string): string {
  const path = header.slice(4)
  // An empty path stands for a side on which the file doesn't exist.
  if (path === '/dev/null') return ''
  return path.startsWith(prefix) ? path.slice(prefix.length) : path
}

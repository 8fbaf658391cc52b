import { type editor, Range } from 'monaco-editor/editor'
import { TextChange } from 'monaco-editor/editor/common/core/textChange.js'
import { splitSentences } from './line-owners'
import { fillLines, keepAsLine, leaveLineEnds, leaveWords } from './line-ends'
import { findOrder, isChanged, reorder } from './moved-lines'
import { besideOwn, placeBeside } from './outside-edits'
import { isOwn, markOwn } from './own-letters'
import { applyEdits, countShared, type Edit, rebase, WORD } from './rebase-edits'
import { findChanges, follow } from './text-changes'

/** A step of the widget's history. What it changes can be read and replaced while it is open. */
interface Step {
  open(): void
  close(): void
  _data: { changes: TextChange[]; beforeCursorState: unknown[] | null; afterCursorState: unknown[] | null }
}
type Steps = { actual: Step }[]
interface History {
  _past: Steps
  _future: Steps
}
interface WithHistory {
  _undoRedoService: { _editStacks: Map<string, History> }
}

export function toOperations(model: editor.ITextModel, edits: Edit[]) {
  return edits.map(({ at, gone, text }) => ({
    range: Range.fromPositions(model.getPositionAt(at), model.getPositionAt(at + gone.length)),
    text,
  }))
}

const historyOf = (model: editor.ITextModel): History | undefined =>
  (model as unknown as WithHistory)._undoRedoService._editStacks.get(model.uri.toString())

/** Whether the last step that was taken back or made again knows where the cursor was. One that was moved doesn't. */
export function knowsCursor(model: editor.ITextModel, isUndoing: boolean) {
  const { _past, _future } = historyOf(model)!
  const { actual } = (isUndoing ? _future : _past).at(-1)!
  actual.open()
  const { beforeCursorState } = actual._data
  actual.close()
  return !!beforeCursorState?.length
}

/** The edits that take a step back, or make it again. */
function editsOf({ actual }: Steps[number], isPast: boolean): Edit[] {
  actual.open()
  const { changes } = actual._data
  actual.close()
  return changes.map(({ oldPosition, oldText, newPosition, newText }) =>
    isPast
      ? { at: newPosition, gone: newText, text: oldText }
      : { at: oldPosition, gone: oldText, text: newText },
  )
}

const countLetters = (edits: Edit[]) =>
  edits.reduce((sum, { gone, text }) => sum + gone.length + text.length, 0)

/** How much of a text the steps change, and how long it is here and after each undo. */
function measure(past: Steps, { length }: string) {
  const lengths = [length]
  for (const step of past.toReversed()) {
    for (const { gone, text } of editsOf(step, true)) length += text.length - gone.length
    lengths.push(length)
  }
  return { own: countLetters(ownEdits(past, true).flat()), lengths }
}

/** Whether a step goes on where the one before it ended, as when one types word by word, or deletes line by line. */
const isPart = (step: Steps[number], before?: Steps[number]) =>
  !!before &&
  editsOf(step, true).some(({ at, text }) =>
    editsOf(before, true).some((edit) => edit.at <= at + text.length && edit.at + edit.gone.length >= at),
  )

/** The text before a step. */
const takeBack = (text: string, step: Steps[number]) => applyEdits(text, editsOf(step, true))

/** Remembers how the steps are now, and returns what makes them so again. */
function keep({ _past, _future }: History) {
  const kept = { _past: [..._past], _future: [..._future] }
  const steps = [..._past, ..._future].map((step) => {
    step.actual.close()
    return { step, data: step.actual._data }
  })
  return () => {
    for (const { step, data } of steps) step.actual._data = data
    return kept
  }
}

/** Where each selection begins, and where its cursor is. */
export type Selections = number[][]

export const moveSelections = (selections: Selections, edits: Edit[]) =>
  selections.map((ends) => ends.map((place) => follow(place, edits)))

interface Version {
  text: string
  /** None once one has moved the cursor. */
  selections: Selections
  /** How many letters one's own steps change in it. */
  own: number
  lengths: number[]
  restore: () => History
}

/** The texts before somebody else's last edits, and the one after them. */
const formerly = new WeakMap<
  editor.ITextModel,
  { versions: Version[]; text: string; selections: Selections }
>()

/** How many of the last steps lead back from a version to another text; -1 when they don't lead there. */
function countUndone(past: Steps, { text: from, lengths }: Version, to: string) {
  if (from === to) return 0
  const most = lengths.lastIndexOf(to.length)
  for (const [index, step] of past.toReversed().slice(0, Math.max(0, most)).entries()) {
    from = takeBack(from, step)
    if (from === to) return index + 1
  }
  return -1
}

/** A formatter takes back no words. */
const hasWords = (changes: Edit[]) => changes.some(({ gone, text }) => WORD.test(gone + text))

/**
 * The history of a version, for the text that somebody else has made of it. Where git has taken back one's last steps
 * together with other changes, those steps go, and the others only follow the rest.
 */
function moveHistory({ text: former, restore }: Version, changes: Edit[], text: string) {
  const { _past, _future } = restore()
  const all = countLetters(changes)
  const steps = hasWords(changes) && isTakenBack(_past, former, changes) ? _past.toReversed() : []
  const come = changes.flatMap((edit) => splitSentences(edit.text).split('\n')).slice(0, 100)
  let [undone, rest, from, whole] = [0, changes, former, former]
  for (const [index, step] of steps.entries()) {
    from = takeBack(from, step)
    const taken = findChanges(former, from)
    const own = countLetters(taken)
    // The way back may lead past the text, as that of a moved line does. To follow it far would take too much time.
    if (own > 2 * all + 100 || index * former.length > 1_000_000) break
    // What still stands somewhere has not been taken back.
    const lines = taken
      .flatMap(({ gone }) => splitSentences(gone).split(/,?(?:\n|$)/))
      .filter((line) => line.trim().length > 4)
    if (!own || own > all || lines.some((line) => text.includes(line) && !from.includes(line))) continue
    const others = findChanges(from, text)
    // A bot's block may end like one's own. Then to take back a part of what one has written is no longer a way.
    const most = isPart(step, steps[index + 1]) ? all - 1 : all
    const isMoved = () => lines.some((line) => come.some((other) => other !== line && isChanged(line, other)))
    if (own + countLetters(others) <= most && !isMoved()) [undone, rest, whole] = [index + 1, others, from]
  }
  return {
    _past: moveSteps(_past.slice(0, _past.length - undone), whole, rest, true, text),
    _future: moveSteps(_future, former, changes, false, text),
  }
}

/**
 * The history that belongs to the text, and the selections, whose line may have come back, too. Git may take one's own
 * edits out, and bring them back into a text that others have changed meanwhile. Then the text is one that undo leads
 * to, or comes nearer to a version with more of one's own.
 */
function findHistory(versions: Version[], outside: Edit[], text: string) {
  const here = versions.at(-1)!
  for (const version of versions.toReversed()) {
    const { _past, _future } = version.restore()
    const undone = countUndone(_past, version, text)
    if (undone < 0 || (undone > 0 && !hasWords(outside))) continue
    const changes = findChanges(version.text, text)
    const steps = {
      _past: _past.slice(0, _past.length - undone),
      _future: moveSteps(_future, version.text, changes, false, text),
    }
    return { steps, selections: moveSelections(version.selections, changes) }
  }
  // What one has taken back oneself is no work of git's.
  const undone = countLetters(here.restore()._future.flatMap((step) => editsOf(step, false)))
  let [nearest, changes, least, most] = [here, outside, Infinity, here.own + undone + Number(undone > 0)]
  for (const version of versions.slice(0, -1).toReversed()) {
    if (version.own < most) continue
    // An older one with as much of one's own is farther away.
    most = version.own + 1
    const left = findChanges(version.text, text)
    const distance = countLetters(left)
    const was = Math.max(countLetters(outside), countLetters(findChanges(version.text, here.text)))
    if (distance < Math.min(least, was)) [nearest, changes, least] = [version, left, distance]
  }
  return {
    steps: moveHistory(nearest, changes, text),
    selections: moveSelections(nearest.selections, changes),
  }
}

/**
 * Makes edits of somebody else that are no step of the history. The steps that are there go on to take back one's own
 * edits, and only those. Returns where the selections are then.
 */
export function editBeneath(model: editor.ITextModel, outside: Edit[], selections: Selections = []) {
  const stack = historyOf(model)
  const operations = toOperations(model, outside)
  // To compare a long log with fifty versions would take too much time, and to keep them too much memory.
  const isLong = model.getValueLength() > 300_000
  if (!stack && isLong) {
    model.applyEdits(operations)
    return moveSelections(selections, outside)
  }
  const history = stack ?? { _past: [], _future: [] }
  const former = model.getValue()
  const { versions, ...last } = formerly.get(model) ?? { versions: [], text: '', selections: [] }
  for (const version of versions) {
    // What one has edited since is missing in their history, so they only count where the text is the same again.
    if (last.text !== former) version.own = 0
    if (last.text !== former || last.selections.join() !== selections.join()) version.selections = []
  }
  const here = { text: former, selections, ...measure(history._past, former), restore: keep(history) }
  const known = isLong ? [here] : [...versions.slice(-49), here]
  model.applyEdits(operations)
  const text = model.getValue()
  const found = findHistory(known, outside, text)
  Object.assign(history, found.steps)
  const moved = found.selections.length ? found.selections : moveSelections(selections, outside)
  formerly.set(model, { versions: known, text, selections: moved })
  return moved
}

/** Leaves out what was there before. The widget counts it in when one types over it. */
function withoutTypedOver({ at, gone, text }: Edit): Edit {
  const start = countShared(gone, text)
  const end = countShared(gone.slice(start), text.slice(start), true)
  const cut = (all: string) => all.slice(start, all.length - end)
  // Two pictures may have half of their code in common.
  const hasHalves = /\p{Cs}/u.test(`${cut(gone)} ${cut(text)}`)
  return hasHalves ? { at, gone, text } : { at: at + start, gone: cut(gone), text: cut(text) }
}

/** What each step takes back, or makes again. Edits that touch, as several cursors leave them, are one. */
function ownEdits(steps: Steps, isPast: boolean) {
  const all = steps.map((step) => rebase(editsOf(step, isPast).map(withoutTypedOver), [], true))
  // The indent of a blank line, which went as one typed on below, doesn't come back.
  for (const [index, [edit]] of isPast ? all.entries() : []) {
    const [before] = all[index - 1] ?? []
    if (!edit?.gone.startsWith('\n') || !before) continue
    const [indent] = /^[^\S\n]+$/.exec(edit.text) ?? []
    if (!indent || !before.gone.endsWith(indent)) continue
    if (before.at + before.gone.length !== edit.at + indent.length) continue
    before.gone = before.gone.slice(0, -indent.length)
    edit.text = ''
  }
  return all
}

/** Whether others have removed something that one has typed, or may have brought back what one has deleted. */
function isTakenBack(past: Steps, whole: string, outside: Edit[]) {
  const own = ownEdits(past, true)
  const isBack = ({ gone, text }: Edit) =>
    !gone && (text.includes('\n') || outside.some((edit) => edit.text.includes(text)))
  if (own.flat().some(isBack)) return true
  const letters = markOwn(own, whole)
  return besideOwn(letters, whole, outside).some(
    ({ at, gone, text }) => gone && gone !== text && isOwn(letters, at, at + gone.length),
  )
}

const areBeside = (one: Edit, other: Edit) =>
  one.at <= other.at + other.gone.length + 1 && other.at <= one.at + one.gone.length + 1

/** The steps, for the text that others have made. One with nothing left to take back goes, or Ctrl+Z would seem dead. */
function moveSteps(steps: Steps, whole: string, outside: Edit[], isPast: boolean, next: string) {
  let all = ownEdits(steps, isPast)
  // To read a long text again for each of many steps would take too much time.
  const isShort = steps.length * whole.length < 50_000_000
  const order = isPast && isShort && findOrder(markOwn(all, whole), whole, next)
  if (order) {
    all = reorder(all, whole, order)
    whole = order.map((place) => whole[place]).join('')
    outside = findChanges(whole, next)
  }
  outside = besideOwn(markOwn(all, whole), whole, outside)
  const moved: Steps = []
  const late: Edit[] = []
  const readWhole = () => (whole = late.splice(0).reduce((text, edit) => applyEdits(text, [edit]), whole))
  // The last step is the next one to be taken.
  for (const step of steps.toReversed()) {
    let own = all.pop()!
    const isNear = isShort && own.some((edit) => outside.some((other) => areBeside(edit, other)))
    if (isNear) {
      readWhole()
      own = own.map((edit) => keepAsLine(edit, whole, outside))
      if (isPast && all.length > 0) own = leaveLineEnds(own, all, whole, outside)
      outside = leaveWords(own, all, whole, outside)
    }
    const { filled, left } = isNear ? fillLines(own, whole, outside) : { filled: own, left: outside }
    let shift = 0
    const changes = rebase(filled, outside, true).map(({ at, gone, text }) => {
      const after = at + shift
      shift += text.length - gone.length
      return isPast ? new TextChange(after, text, at, gone) : new TextChange(at, gone, after, text)
    })
    outside = rebase(left, own, false)
    late.push(...own.toReversed())
    // Beside what has come back, the same edits may lie better.
    if (isNear && own.some(({ text }) => text))
      outside = placeBeside(markOwn(all, readWhole()), whole, outside)
    if (changes.length > 0) moved.unshift(step)
    step.actual.open()
    // The cursor's places are no longer right.
    Object.assign(step.actual._data, { changes, beforeCursorState: null, afterCursorState: null })
    step.actual.close()
  }
  return moved
}

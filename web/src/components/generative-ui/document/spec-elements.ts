/** Keeps only the known and harmless parts of a document's elements. */
import type { OpenRecord } from '@/utils/records'
import { FORBIDDEN_SEGMENTS, isPlainObject } from '../state/pointers'
import { type ElementType, generativeUiCatalog, type SideEffectAction } from './catalog'

/**
 * Built by sanitizeBindingItem from checked fields; the content of params is passed on as it was
 * written.
 */
export type GenerativeUiActionBinding = {
  action: SideEffectAction | 'setState'
  params?: OpenRecord
  preventDefault?: boolean
}
type Events = Record<string, GenerativeUiActionBinding | GenerativeUiActionBinding[]>

export type GenerativeUiElement = {
  type: ElementType
  props: OpenRecord
  children: string[]
  slots?: Record<string, string[]>
  on?: Events
  visible?: unknown
}
/** The elements by key. The record has no prototype, since a key may be "toString". */
export type GenerativeUiElements = Record<string, GenerativeUiElement>
export type GenerativeUiSpec = { root: string; elements: GenerativeUiElements; state?: OpenRecord }

/**
 * Typed as a set of unknown so that a raw, unchecked type can be looked up without a cast.
 */
export const VALID_COMPONENT_TYPES: ReadonlySet<unknown> = new Set(
  Object.keys(generativeUiCatalog.components),
)
const SIDE_EFFECT_ACTIONS: ReadonlySet<unknown> = new Set(Object.keys(generativeUiCatalog.actions))
const BUTTON_ACTIONS = new Set([...SIDE_EFFECT_ACTIONS, 'setState'])
/** The actions of other elements than buttons. A slider must not send anything by being moved. */
const NON_BUTTON_ACTIONS = new Set(['setState'])
/**
 * Counted from 0 at the element where a walk starts: one at depth 24 is kept, but without children
 * or slot entries.
 */
const MAX_SPEC_DEPTH = 24

const allowedEntries = (value: unknown) =>
  Object.entries(isPlainObject(value) ? value : {}).filter(([name]) => !FORBIDDEN_SEGMENTS.has(name))

/**
 * Anything but a list counts as empty. Keys that name no element pass here and are dropped later
 * by stripCycles.
 */
const keysIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((key) => typeof key === 'string' && !FORBIDDEN_SEGMENTS.has(key)) : []

/**
 * Copies the known fields into a new object, so that extra ones don't get through. Bad params are
 * left out without losing the binding, but an action that isn't allowed loses it.
 */
export function sanitizeBindingItem(raw: unknown, allowed: ReadonlySet<unknown>) {
  if (!isPlainObject(raw) || !allowed.has(raw.action)) return undefined
  const binding = { action: raw.action } as GenerativeUiActionBinding
  if (isPlainObject(raw.params)) binding.params = raw.params
  if (typeof raw.preventDefault === 'boolean') binding.preventDefault = raw.preventDefault
  return binding
}

export function sanitizeElementEvents(type: ElementType, rawOn: unknown): Events | undefined {
  const allowed = type === 'Button' ? BUTTON_ACTIONS : NON_BUTTON_ACTIONS
  const events: Events = {}
  for (const [event, raw] of allowedEntries(rawOn)) {
    if (type === 'Button' && event !== 'press') continue
    const items: unknown[] = Array.isArray(raw) ? raw : [raw]
    const bindings = items.flatMap((item) => sanitizeBindingItem(item, allowed) ?? [])
    // The kept side effect is compared by identity, so a second one goes even if it looks the
    // same: [openUrl, setState, openUrl] on a button becomes [openUrl, setState].
    const sideEffect = bindings.find(({ action }) => SIDE_EFFECT_ACTIONS.has(action))
    const kept = bindings.filter((binding) => binding.action === 'setState' || binding === sideEffect)
    // An event without a usable binding gets no entry. Otherwise the written form stays: a list
    // remains a list, a single binding remains single.
    if (kept[0]) events[event] = Array.isArray(raw) ? kept : kept[0]
  }
  return Object.keys(events).length > 0 ? events : undefined
}

/**
 * An unknown type drops the whole element, while bad props or children just become empty.
 */
function sanitizeElement(raw: unknown): GenerativeUiElement | undefined {
  if (!isPlainObject(raw) || !VALID_COMPONENT_TYPES.has(raw.type)) return undefined
  const type = raw.type as ElementType
  // A slot that isn't a list is dropped, but an empty list stays as an empty slot.
  const slots = allowedEntries(raw.slots).filter(([, list]) => Array.isArray(list))
  const on = sanitizeElementEvents(type, raw.on)
  return {
    type,
    props: isPlainObject(raw.props) ? raw.props : {},
    children: keysIn(raw.children),
    ...(slots.length > 0 && { slots: Object.fromEntries(slots.map(([name, list]) => [name, keysIn(list)])) }),
    ...(on && { on }),
    ...(raw.visible !== undefined && { visible: raw.visible }),
  }
}

/** The usable elements. Given a root, even an empty one, they are also freed of cycles and limited in depth. */
export function normalizeAndStripCycles(rawElements: unknown, preferredRoot?: string): GenerativeUiElements {
  // Without a prototype, looking up a child called "valueOf" finds nothing unless the document has
  // such an element.
  const elements: GenerativeUiElements = Object.create(null)
  for (const [key, raw] of allowedEntries(rawElements)) {
    const element = sanitizeElement(raw)
    if (element) elements[key] = element
  }
  return preferredRoot === undefined ? elements : stripCycles(elements, preferredRoot)
}

/**
 * Walks depth first and builds new elements, leaving those passed in unchanged. The ancestors are
 * the keys on the way from the start of the walk to the current element; a link back to one of
 * them would close a cycle.
 */
function stripCycles(elements: GenerativeUiElements, root: string): GenerativeUiElements {
  const result: GenerativeUiElements = Object.create(null)
  const ancestors = new Set<string>()

  function visit(key: string, depth: number) {
    const element = elements[key]
    // A finished element isn't walked again, so the depth at which it was first reached decides
    // whether it keeps its children. Its key still stays in the lists of several parents.
    if (!element || result[key]) return
    ancestors.add(key)
    const follow = (keys: string[]) => {
      const kept =
        depth < MAX_SPEC_DEPTH ? keys.filter((child) => elements[child] && !ancestors.has(child)) : []
      for (const child of kept) visit(child, depth + 1)
      return kept
    }
    const children = follow(element.children)
    const slots = Object.entries(element.slots ?? {}).map(([name, keys]) => [name, follow(keys)] as const)
    // Taken off once children and slots are done, so that others may link here: with root holding
    // a and b, and b holding a, b keeps a.
    ancestors.delete(key)
    result[key] = { ...element, children, ...(element.slots && { slots: Object.fromEntries(slots) }) }
  }

  // The root goes first, since a cycle is cut where the walk meets it again. If "a" were written
  // first and visited first in root → a → root, the root would lose "a". The loop after it picks
  // up elements that the root doesn't reach.
  if (root) visit(root, 0)
  for (const key of Object.keys(elements)) visit(key, 0)
  return result
}

/** The one element that no other holds; the empty text if there are none or several. */
export function inferSingleRootKey(elements: GenerativeUiElements): string {
  const held = new Set(
    Object.values(elements).flatMap(({ children, slots = {} }) =>
      children.concat(Object.values(slots).flat()),
    ),
  )
  // Taking two is enough to tell one from several. If a holds b, the result is "a"; with a and b
  // both loose it is empty. An element that holds itself counts as held.
  const [first = '', second] = Object.keys(elements).filter((key) => !held.has(key))
  return second === undefined ? first : ''
}

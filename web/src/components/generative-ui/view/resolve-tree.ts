/** The elements that a document shows for a state, with their expressions worked out. */
import {
  createDirectiveRegistry,
  evaluateVisibility,
  resolveBindings,
  resolveElementProps,
  type VisibilityCondition,
} from '@json-render/core'
import type { OpenRecord } from '@/utils/records'
import { splitScriptRuns } from '@/utils/script-runs'
import type { GenerativeUiElement, GenerativeUiSpec } from '../document/spec-elements'
import { generativeUiDirectives } from '../state/format-directive'
import { MAX_VALUE_SIZE, resolvedSizeOf } from '../state/value-size'

export type ResolvedElement = {
  /** Unique among its siblings, and the same while the document grows. */
  key: string
  element: GenerativeUiElement
  props: OpenRecord
  /** The pointer of each property that writes back to the state. */
  bindings: Record<string, string>
  children: ResolvedElement[]
  slots: Map<string, ResolvedElement[]>
}

/** Weights count in plain elements of the page, like those of the text around the widget. */
const MAX_WEIGHT = 12_000
const ELEMENT_WEIGHT = 12
const CONTROL_WEIGHT = 40
const CONTROLS = new Set(['Tabs', 'Accordion', 'Segmented', 'Slider', 'Input', 'Select', 'Switch'])
const CHART_WEIGHT = 60
const OPTION_WEIGHT = 12
const CELL_WEIGHT = 2
const CHARACTERS_PER_WEIGHT = 50

/** A widget may weigh as much as its text suggests: one element held by many parents can't multiply it. */
export const weightAllowedFor = (code: string) => Math.min(MAX_WEIGHT, 600 + code.length / 2)

const directives = createDirectiveRegistry(generativeUiDirectives)

/** The values of properties or parameters; undefined if an expression is malformed or yields too much. */
export function resolveValues(written: OpenRecord, state: OpenRecord): OpenRecord | undefined {
  if (resolvedSizeOf(written, state) > MAX_VALUE_SIZE) return undefined
  try {
    return resolveElementProps(written, { stateModel: state, directives })
  } catch {
    return undefined
  }
}

function isVisible({ visible }: GenerativeUiElement, state: OpenRecord): boolean {
  try {
    return evaluateVisibility(visible as VisibilityCondition | undefined, { stateModel: state })
  } catch {
    // A condition that can't be read hides nothing.
    return true
  }
}

/** The root as a list, which is empty if the root is hidden; undefined if the document is too much to draw. */
export function resolveTree(spec: GenerativeUiSpec, state: OpenRecord, allowedWeight: number) {
  let left = allowedWeight

  function resolveAll(keys: readonly string[]): ResolvedElement[] {
    const occurrences = new Map<string, number>()
    return keys.flatMap((key) => {
      const element = spec.elements[key]
      if (!element || left < 0) return []
      const occurrence = occurrences.get(key) ?? 0
      occurrences.set(key, occurrence + 1)
      return resolve(`${occurrence} ${element.type} ${key}`, element) ?? []
    })
  }

  function resolve(key: string, element: GenerativeUiElement): ResolvedElement | undefined {
    const size = resolvedSizeOf([element.props, element.visible, element.on], state)
    left -= ELEMENT_WEIGHT + size / CHARACTERS_PER_WEIGHT
    const props = left >= 0 && isVisible(element, state) ? resolveValues(element.props, state) : undefined
    if (!props) return undefined
    left -= contentWeight(element, props)
    const children = resolveAll(element.children)
    const slots = Object.entries(element.slots ?? {}).map(([name, keys]) => [name, resolveAll(keys)] as const)
    const bindings = resolveBindings(element.props, { stateModel: state }) ?? {}
    return { key, element, props, bindings, children, slots: new Map(slots) }
  }

  const roots = resolveAll([spec.root])
  return left < 0 ? undefined : roots
}

const lengthOf = (list: unknown) => (Array.isArray(list) ? list.length : 0)

function contentWeight({ type }: GenerativeUiElement, props: OpenRecord): number {
  if (type === 'Chart') {
    const series: unknown[] = Array.isArray(props.series) ? props.series : []
    const points = series.reduce<number>((sum, each) => sum + lengthOf((each as OpenRecord | null)?.data), 0)
    return CHART_WEIGHT + series.length * OPTION_WEIGHT + points / 2
  }
  const cells = lengthOf(props.columns) * (lengthOf(props.rows) + 2)
  const options = lengthOf(props.options) + lengthOf(props.items)
  const control = CONTROLS.has(type) ? CONTROL_WEIGHT : 0
  return control + cells * CELL_WEIGHT + options * OPTION_WEIGHT + extraScriptRuns(props)
}

/** Each change of script within a text is an element more. */
function extraScriptRuns(value: unknown): number {
  if (typeof value === 'string') return Math.max(0, splitScriptRuns(value).length - 1)
  if (typeof value !== 'object' || value === null) return 0
  return Object.values(value).reduce<number>((sum, member) => sum + extraScriptRuns(member), 0)
}

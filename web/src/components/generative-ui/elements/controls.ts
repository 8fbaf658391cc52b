/** Elements that the user operates. Each stands in a field even without a label: one may still arrive. */
import {
  Button,
  FieldStack,
  Label,
  SegmentedControl,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Slider,
  Switch,
} from '@tavro/ui'
import { h } from 'vue'
import { asText, finiteNumber } from '@/utils/records'
import type { Renderer, RendererContext } from '../view/renderer-context'
import GenUiInput from './gen-ui-input.vue'
import {
  among,
  formatChartValue,
  numberOf,
  renderScriptText,
  sanitizeOptions,
  textOf,
} from './property-values'

/**
 * Just the parts of the context that commit needs; a renderer can pass its whole context, as the
 * tabs in the layout file also do.
 */
type Control = Pick<RendererContext, 'bindings' | 'host' | 'emit'>

/** Writes the user's choice to the state, if the property is bound to it, and tells the element's listeners. */
export function commit({ bindings, host, emit }: Control, property: 'value' | 'checked', value: unknown) {
  const pointer = bindings[property]
  // The state is written before the event is emitted, so that an action bound to the change comes
  // after the new value. Without a binding the listeners are still told.
  if (pointer !== undefined) host.setState(pointer, value)
  emit('change')
}

const fieldOf = ({ label, help }: { label?: unknown; help?: unknown }) => ({
  label: textOf(label),
  help: textOf(help),
})

/**
 * The event is "press", the one name that sanitizeElementEvents lets through for a button. Any
 * size but "default" becomes small, and disabled counts just when it is exactly true.
 */
const button: Renderer<'Button'> = ({ props, emit }) => {
  const isFullWidth = props.fullWidth === true
  const attributes = {
    type: 'button',
    variant: among(props.variant, ['secondary', 'outline', 'ghost', 'destructive']) ?? 'primary',
    size: props.size === 'default' ? 'default' : 'sm',
    block: isFullWidth,
    class: !isFullWidth && 'w-fit max-w-full',
    disabled: props.disabled === true,
    title: asText(props.title) || undefined,
    onClick: () => emit('press'),
  } as const
  return h(Button, attributes, () => h('span', { class: 'truncate' }, textOf(props.label)))
}

/**
 * Without a value the first option is shown as chosen, but this isn't written to the state: a
 * bound property stays unset until the user picks something.
 */
const segmented: Renderer<'Segmented'> = (context) => {
  const { props } = context
  const items = sanitizeOptions(props.options)
  if (!items[0]) return undefined
  const field = fieldOf(props)
  return h(FieldStack, field, () =>
    h(SegmentedControl<string>, {
      items,
      modelValue: textOf(props.value ?? items[0]!.value),
      ariaLabel: field.label || undefined,
      class: 'w-fit max-w-full',
      'onUpdate:modelValue': (value) => commit(context, 'value', value),
    }),
  )
}

/**
 * Missing or unusable numbers fall back to a range of 0 to 100 in steps of 1, and a missing value
 * to the minimum. As with the segmented control, the fallback is shown but not committed.
 */
const slider: Renderer<'Slider'> = (context) => {
  const { props, host } = context
  const min = finiteNumber(props.min) ?? 0
  const max = finiteNumber(props.max) ?? 100
  // A step must be above zero: -5 is raised to 0, and 0 becomes 1 just like a missing one. A step
  // of 0.5 stays.
  const step = Math.max(finiteNumber(props.step) ?? 0, 0) || 1
  const value = numberOf(props.value) ?? min
  // The readout gets as many decimals as the step has, which hides rounding noise: with a step of
  // 0.1, 0.30000000000000004 reads 0.3. A whole step has no decimals and leaves the value as it
  // is. The slider itself receives the unrounded value.
  const decimals = String(step).split('.')[1]?.length
  const readout = formatChartValue(decimals ? Number(value.toFixed(decimals)) : value, textOf(props.unit))
  const { label, help } = fieldOf(props)
  // The kit's slider deals in lists, one number for each handle. An empty or missing list gives
  // undefined, which isn't finite, so nothing is written.
  function move([moved]: number[] = []) {
    if (Number.isFinite(moved)) commit(context, 'value', moved)
  }
  const control = {
    modelValue: [value],
    min,
    max,
    step,
    ariaLabel: label || undefined,
    ariaLabelledby: label ? host.fieldId : undefined,
    class: 'h-5',
    'onUpdate:modelValue': move,
  }
  // The label carries the id that ariaLabelledby names in the control above; both sides must use
  // host.fieldId. The readout stays even if the label is empty.
  const labelRow = () =>
    h('div', { class: 'flex items-baseline justify-between gap-3' }, [
      h(Label, { id: host.fieldId }, () => label),
      h('span', { class: 'shrink-0 text-body leading-none text-muted-foreground tabular-nums' }, readout),
    ])
  return h(FieldStack, { help, class: 'w-full' }, { label: labelRow, default: () => h(Slider, control) })
}

/**
 * A finite number is passed on as a number and anything else as text. The input gets the pointer,
 * setState and the change callback one by one, as it doesn't go through commit here.
 */
const input: Renderer<'Input'> = ({ props, bindings, host, emit }) =>
  h(GenUiInput, {
    ...fieldOf(props),
    fieldId: host.fieldId,
    value: finiteNumber(props.value) ?? textOf(props.value),
    inputType: among(props.type, ['email', 'number']) ?? 'text',
    placeholder: textOf(props.placeholder),
    bindingPath: bindings.value,
    setState: host.setState,
    onChangeEmit: () => emit('change'),
  })

/** To the kit's select the empty text means "nothing chosen", but it is a good value for an option like "Any". */
const OPTION = 'option:'

const select: Renderer<'Select'> = (context) => {
  const { props, host } = context
  const options = sanitizeOptions(props.options)
  if (options.length === 0) return undefined
  const field = fieldOf(props)
  const placeholder = textOf(props.placeholder)
  // A missing value is ruled out before the comparison, or its text form could match an option
  // whose value is the empty text.
  const chosen = options.find(({ value }) => props.value !== undefined && value === textOf(props.value))
  // Takes the prefix off again, so that the state holds the option's own value: "option:any" is
  // written as "any". Anything but a text is ignored.
  function choose(value: unknown) {
    if (typeof value === 'string') commit(context, 'value', value.slice(OPTION.length))
  }
  // With a label, the field's "for" names the trigger by its id; an aria-label is set just when
  // there is none.
  const trigger = {
    id: host.fieldId,
    class: 'w-full',
    'aria-label': field.label ? undefined : placeholder || 'Select option',
  }
  // The selected value needs the same prefix as the items below, or none of them would match. Null
  // means that nothing is chosen, and the placeholder is shown.
  return h(FieldStack, { ...field, for: host.fieldId, class: 'w-full' }, () =>
    h(Select, { modelValue: chosen ? OPTION + chosen.value : null, 'onUpdate:modelValue': choose }, () => [
      h(SelectTrigger, trigger, () => h(SelectValue, { placeholder }, () => chosen?.label ?? placeholder)),
      h(SelectContent, () =>
        options.map(({ value, label }) => h(SelectItem, { key: value, value: OPTION + value }, () => label)),
      ),
    ]),
  )
}

/**
 * Commits to "checked" where the other controls use "value". Just a real true counts as on, so the
 * text "true" shows the switch as off.
 */
const toggle: Renderer<'Switch'> = (context) => {
  const { props, host } = context
  const label = textOf(props.label)
  const description = textOf(props.description)
  return h('div', { class: 'flex w-full items-center justify-between gap-4' }, [
    h('div', { class: 'flex min-w-0 flex-col gap-1' }, [
      h(Label, { for: host.fieldId, class: 'cursor-pointer' }, () => label),
      description && h('p', { class: 'text-label text-muted-foreground' }, renderScriptText(description)),
    ]),
    h(Switch<boolean>, {
      id: host.fieldId,
      modelValue: props.checked === true,
      'aria-label': label || undefined,
      'onUpdate:modelValue': (checked) => commit(context, 'checked', checked),
    }),
  ])
}

/**
 * The switch is registered as "Switch", the element's type, though its function has another name,
 * since "switch" is a reserved word.
 */
export const controlRenderers = {
  Button: button,
  Segmented: segmented,
  Slider: slider,
  Input: input,
  Select: select,
  Switch: toggle,
}

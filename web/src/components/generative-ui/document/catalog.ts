/**
 * What a widget can be made of. The schemas say what the renderers read; no document is checked against them, since
 * one wrong property shouldn't cost the whole widget.
 */
import { z } from 'zod'

const text = z.string().optional()
const flag = z.boolean().optional()
const number = z.number().optional()
const textOrNumber = z.union([z.string(), z.number()])
const choice = <const Values extends readonly [string, ...string[]]>(...values: Values) =>
  z.enum(values).optional()

const option = z.object({ value: z.string(), label: z.string() })
const row = z.record(z.string(), z.unknown())

const element = <Shape extends z.ZodRawShape>(description: string, shape: Shape, slots: string[] = []) => ({
  description,
  props: z.object(shape),
  slots,
})

const components = {
  Card: element(
    'A frame for one calculator or form, or for each of several offers in a Grid. Never inside a Card, nor around a lone Table or Chart.',
    {
      title: text,
      description: text,
      badge: text,
      badgeTone: choice('neutral', 'success', 'warning', 'info', 'destructive'),
      bordered: flag,
    },
    ['default', 'footer'],
  ),
  Stack: element(
    'A column or a row. Gap md parts controls, lg parts sections.',
    {
      direction: choice('vertical', 'horizontal'),
      gap: choice('sm', 'md', 'lg'),
      align: choice('start', 'center', 'end', 'stretch'),
      justify: choice('start', 'center', 'end', 'between'),
      wrap: flag,
    },
    ['default'],
  ),
  Grid: element('Equal columns, fewer in a narrow place.', { columns: choice('1', '2', '3', '4') }, [
    'default',
  ]),
  Separator: element('Parts the sections of a Card.', { orientation: choice('horizontal', 'vertical') }),
  Text: element('A heading or a paragraph.', {
    text: textOrNumber,
    variant: choice('heading', 'subheading', 'body', 'caption', 'mono'),
    muted: flag,
  }),
  Metric: element('One figure that matters, with its name.', {
    label: z.string(),
    value: textOrNumber,
    sub: text,
    status: choice('ok', 'warn', 'error'),
  }),
  Badge: element('A state in a word or two.', {
    label: z.string(),
    variant: choice('default', 'secondary', 'success', 'warning', 'info', 'outline', 'destructive'),
  }),
  Callout: element('Something that the reader must not miss.', {
    title: text,
    description: text,
    tone: choice('neutral', 'warning', 'destructive'),
    bare: flag,
  }),
  Progress: element('How far something has come, from 0 to 100.', {
    label: text,
    value: z.number().min(0).max(100),
    valueLabel: text,
  }),
  Table: element('Rows of data. Align numbers right; totals go into the summary.', {
    title: text,
    columns: z
      .array(z.object({ key: z.string(), label: z.string(), align: choice('left', 'center', 'right') }))
      .min(1),
    rows: z.array(row),
    summary: row.optional(),
    footnote: text,
  }),
  Chart: element('Series of numbers over the categories in xAxis.', {
    type: z.enum(['bar', 'line', 'area', 'pie']),
    title: text,
    subtitle: text,
    xAxis: z.array(z.string()).optional(),
    series: z.array(z.object({ name: z.string(), data: z.array(z.number()) })).min(1),
    stacked: flag,
    height: choice('sm', 'md', 'lg'),
    unit: text,
    yAxisMin: number,
    yAxisMax: number,
    footnote: text,
  }),
  Tabs: element("One panel at a time. An item's panel is the slot named like its value.", {
    items: z.array(option).min(1),
    value: text,
    defaultValue: text,
  }),
  Accordion: element(
    "Sections that fold. A slot named like an item's value takes the place of its content.",
    {
      items: z.array(z.object({ value: z.string(), title: z.string(), content: text })).min(1),
      type: choice('single', 'multiple'),
      defaultValue: z.union([z.string(), z.array(z.string())]).optional(),
    },
  ),
  Button: element('Runs the actions bound to its press.', {
    label: z.string(),
    variant: choice('primary', 'secondary', 'outline', 'ghost', 'destructive'),
    size: choice('sm', 'default'),
    disabled: flag,
    fullWidth: flag,
  }),
  Segmented: element('A choice among up to five short options.', {
    label: text,
    options: z.array(option).min(2),
    value: text,
    help: text,
  }),
  Slider: element('A number within a range.', {
    label: text,
    value: number,
    min: number,
    max: number,
    step: number,
    unit: text,
    help: text,
  }),
  Input: element('A line of text, or a number.', {
    label: text,
    value: textOrNumber.optional(),
    placeholder: text,
    type: choice('text', 'email', 'number'),
    help: text,
  }),
  Select: element('A choice among more options than a Segmented holds.', {
    label: text,
    value: text,
    placeholder: text,
    options: z.array(option).min(1),
    help: text,
  }),
  Switch: element('On or off.', { label: z.string(), description: text, checked: flag }),
}

const actions = {
  sendPrompt: {
    description: 'Sends a message as the user. {{path}} in the prompt stands for a value of the state.',
    params: z.object({ prompt: z.string(), includeState: flag, statePaths: z.array(z.string()).optional() }),
  },
  copyText: { description: 'Puts a text on the clipboard.', params: z.object({ text: z.string() }) },
  openUrl: {
    description: 'Opens a web address that a tool returned or the user gave. Never make one up.',
    params: z.object({ url: z.string() }),
  },
}

export const generativeUiCatalog = { components, actions }

export type ElementType = keyof typeof components
export type SideEffectAction = keyof typeof actions

/** The properties of an element by their names in the catalog. Their values may be anything. */
export type ElementProps<Type extends ElementType> = Partial<
  Record<keyof z.infer<(typeof components)[Type]['props']>, unknown>
>

/** Elements that only show something. */
import {
  Badge,
  CalloutBanner,
  MetricReadout,
  Progress,
  Table,
  TableBody,
  TableCell,
  TableFooter,
  TableHead,
  TableHeader,
  TableRow,
} from '@tavro/ui'
import { clamp } from '@vueuse/core'
import { h, type VNode } from 'vue'
import type { OpenRecord } from '@/utils/records'
import { asList, finiteNumber } from '@/utils/records'
import { isPlainObject } from '../state/pointers'
import type { Renderer } from '../view/renderer-context'
import GenUiChart from './gen-ui-chart.vue'
import { among, lookUp, numberOf, objectsIn, renderScriptText, textOf } from './property-values'

/**
 * Spread into the attributes of the parts that share this tier, such as subheadings, readouts and
 * the summary row of a table.
 */
const MEDIUM = { 'data-genui-tier': 'medium' }

const text: Renderer<'Text'> = ({ props }) => {
  // A caption is muted unless the property is exactly false; the other variants are muted just
  // when it is exactly true.
  const isMuted = props.variant === 'caption' ? props.muted !== false : props.muted === true
  // The class whitespace-pre-line keeps the line breaks of the text, which HTML would otherwise
  // collapse.
  const look = (type: string) => ({
    class: [type, 'whitespace-pre-line', isMuted && 'text-muted-foreground'],
  })
  const words = renderScriptText(props.text)
  switch (props.variant) {
    case 'heading':
      return h('h3', { ...look('text-title font-semibold'), 'data-genui-tier': 'heading' }, words)
    case 'subheading':
      return h('h4', { ...look('text-control font-medium'), ...MEDIUM }, words)
    case 'caption':
      return h('p', look('text-label'), words)
    case 'mono':
      // Takes the plain text instead of the rendered words, so monospaced text is shown as
      // written.
      return h('p', look('font-mono text-body tabular-nums'), textOf(props.text))
    default:
      return h('p', look('text-control leading-relaxed'), words)
  }
}

const metric: Renderer<'Metric'> = ({ props }) =>
  h(MetricReadout, {
    label: textOf(props.label),
    value: textOf(props.value),
    sub: textOf(props.sub),
    status: among(props.status, ['ok', 'warn', 'error']),
    framed: false,
  })

/**
 * The label is handed over as a slot function, which Vue expects for the content of a component.
 */
const badge: Renderer<'Badge'> = ({ props }) => {
  const variant = among(props.variant, ['default', 'success', 'warning', 'info', 'outline', 'destructive'])
  return h(Badge, { variant: variant ?? 'secondary', class: 'w-fit' }, () => textOf(props.label))
}

/**
 * Inside a card the callout is bare whatever its own property says; an unlisted tone becomes
 * neutral.
 */
const callout: Renderer<'Callout'> = ({ props, insideCard }) =>
  h(CalloutBanner, {
    title: textOf(props.title),
    description: textOf(props.description),
    tone: among(props.tone, ['warning', 'destructive']) ?? 'neutral',
    size: 'sm',
    bare: insideCard || props.bare === true,
  })

const progress: Renderer<'Progress'> = ({ props }) => {
  // The limit applies before the readout is made, so 140 gives a full bar and "100%" and not
  // "140%".
  const value = clamp(numberOf(props.value) ?? 0, 0, 100)
  const label = textOf(props.label)
  const readout = textOf(props.valueLabel ?? `${Math.round(value)}%`)
  const header = h('div', { class: 'flex items-baseline justify-between gap-3 text-label' }, [
    h('span', { class: 'truncate text-muted-foreground' }, renderScriptText(label)),
    h('span', { ...MEDIUM, class: 'shrink-0 font-medium tabular-nums' }, readout),
  ])
  // With neither a label nor a value label the header is left out, and the percentage just names
  // the value through getValueLabel. A given label takes precedence there over the readout.
  return h('div', { class: 'flex w-full flex-col gap-1.5' }, [
    (label || textOf(props.valueLabel)) && header,
    h(Progress, { modelValue: value, getValueLabel: () => label || readout }),
  ])
}

/** A table or a chart between its title and its footnote. */
function figure(content: VNode, { title, subtitle, footnote }: OpenRecord) {
  // Without words this yields the empty text, which takes no room, so callers can put the result
  // straight into a list of children.
  const note = (words: unknown) =>
    textOf(words) && h('p', { class: 'text-label text-muted-foreground' }, renderScriptText(words))
  const heading =
    textOf(title) && h('p', { ...MEDIUM, class: 'text-control font-medium' }, renderScriptText(title))
  // The keys let Vue recognise the content when a title appears above it in a later text, so that
  // the table or chart is updated and not built anew.
  return h('div', { class: 'flex w-full min-w-0 flex-col gap-2' }, [
    (heading || textOf(subtitle)) && h('div', { key: 'title' }, [heading, note(subtitle)]),
    h('div', { key: 'content' }, content),
    note(footnote),
  ])
}

const CELL_ALIGNMENTS = { right: 'text-right tabular-nums', center: 'text-center' }

/**
 * The columns decide what is drawn: each row is read by their keys in their order, and an entry
 * that no column names isn't shown. Without a usable column nothing is drawn, not even the title.
 */
const table: Renderer<'Table'> = ({ props, insideCard }) => {
  // A column needs a text as its key. Its label falls back to that key, and an unknown alignment
  // to the left-hand look, which also lets long text wrap.
  const columns = objectsIn(props.columns).flatMap(({ key, label, align }) => {
    const look = lookUp(CELL_ALIGNMENTS, align) ?? 'text-left whitespace-normal'
    return typeof key === 'string' ? [{ key, label: textOf(label ?? key), look }] : []
  })
  if (columns.length === 0) return undefined

  // The substitute stands in for null and undefined, so a 0 found in the row is passed on. Body
  // rows show a dash for a gap, the summary row leaves it blank.
  const drawRow = (row: OpenRecord, whenAbsent: string, attributes = {}) =>
    h(TableRow, () =>
      columns.map(({ key, look }) =>
        h(TableCell, { ...attributes, class: look }, () => renderScriptText(lookUp(row, key) ?? whenAbsent)),
      ),
    )
  const heads = () => columns.map(({ label, look }) => h(TableHead, { class: look }, () => label))
  const { summary } = props
  // The border is drawn inside a card only. The summary is checked first, since it may be missing
  // or not an object, and then there is no footer.
  const drawn = h(Table, { bordered: insideCard, class: '[overflow-wrap:break-word]' }, () => [
    h(TableHeader, () => h(TableRow, heads)),
    h(TableBody, () => objectsIn(props.rows).map((row) => drawRow(row, '—'))),
    isPlainObject(summary) && h(TableFooter, { class: 'font-medium' }, () => drawRow(summary, '', MEDIUM)),
  ])
  // Passes title and footnote by name, so a subtitle isn't shown for a table; a chart hands over
  // all its properties and can have one.
  return figure(drawn, { title: props.title, footnote: props.footnote })
}

const CHART_HEIGHTS = { sm: 180, md: 224, lg: 280 }

const chart: Renderer<'Chart'> = ({ props }) => {
  // A point that can't be read becomes 0 and isn't dropped, since the later points would then move
  // to the wrong category: with a bad second point, [1, ?, 3] becomes [1, 0, 3].
  const series = objectsIn(props.series).map(({ name, data }) => ({
    name: textOf(name),
    data: asList(data).map((point) => numberOf(point) ?? 0),
  }))
  if (series.length === 0) return undefined
  // Unknown types fall back to bars and unknown heights to 224. A chart without a title is
  // labelled with the names of its series, such as "A, B".
  const drawn = h(GenUiChart, {
    chart: {
      type: among(props.type, ['line', 'area', 'pie']) ?? 'bar',
      categories: asList(props.xAxis).map(textOf),
      series,
      stacked: props.stacked === true,
      yAxisMin: finiteNumber(props.yAxisMin),
      yAxisMax: finiteNumber(props.yAxisMax),
    },
    unit: textOf(props.unit),
    height: lookUp(CHART_HEIGHTS, props.height) ?? CHART_HEIGHTS.md,
    label: textOf(props.title) || series.map(({ name }) => name).join(', '),
  })
  return figure(drawn, props)
}

/**
 * The keys are the element types that the renderers are typed for, so a new element needs its
 * entry here under the same name.
 */
export const contentRenderers = {
  Text: text,
  Metric: metric,
  Badge: badge,
  Callout: callout,
  Progress: progress,
  Table: table,
  Chart: chart,
}

/** Tooltips that look like the kit's popovers. They are HTML, and their texts may come from a reply. */
import { escapeHtml } from '@/utils/escape-html'
import { finiteNumber } from '@/utils/records'

export type FormatValue = (value: number) => string

/** What the chart tells about one hovered value. */
export type TooltipEntry = {
  /**
   * Names the slice in a pie, and stands in for axisValueLabel when an axis entry has none.
   */
  name?: string
  axisValueLabel?: string
  seriesName?: string
  color?: unknown
  value?: unknown
  percent?: number
}

/**
 * Escapes the apostrophe as well, so that a text can't end a single-quoted attribute. This comes
 * last so that no later step touches the & of the entity.
 */
export const escapeTooltipHtml = (text: string) => escapeHtml(text).replaceAll("'", '&#39;')

/**
 * The library's own background, border and padding are switched off, since the CSS below and the
 * inner box supply them.
 */
export const buildChartTooltipSurface = (fontFamily: string) => ({
  backgroundColor: 'transparent',
  borderWidth: 0,
  padding: 0,
  // Keeps the tooltip inside the chart, since a reply clips what reaches beyond its blocks.
  confine: true,
  extraCssText: [
    'background:var(--popover)',
    'color:var(--popover-foreground)',
    'border:1px solid var(--border-menu)',
    'border-radius:var(--radius-menu-shell)',
    'box-shadow:var(--shadow-dropdown)',
    `font-family:${fontFamily}`,
  ].join(';'),
})

const MUTED = 'color:var(--muted-foreground)'
const STRONG = 'color:var(--popover-foreground);font-weight:500'

/**
 * Inserts its content as it is, so callers must escape every text first. The same holds for row.
 */
const box = (content: string) =>
  `<div style="min-width:140px;padding:8px 10px;display:grid;gap:4px;font-size:var(--text-body);line-height:var(--text-body--line-height)">${content}</div>`

const row = (label: string, value: string) =>
  `<div style="display:flex;justify-content:space-between;gap:24px"><span style="display:flex;align-items:center;gap:6px;${MUTED}">${label}</span><span style="${STRONG};font-variant-numeric:tabular-nums">${value}</span></div>`

function dot(color: unknown) {
  // A colour can be something other than a string, such as a gradient object; the dot is then
  // muted.
  const fill = typeof color === 'string' && color ? escapeTooltipHtml(color) : 'var(--muted-foreground)'
  return `<span style="width:6px;height:6px;border-radius:50%;background:${fill}"></span>`
}

/**
 * A value that finiteNumber rejects shows as 0. Escaping follows formatting because the
 * formatter's output can contain markup too.
 */
const valueOf = ({ value }: TooltipEntry, formatValue: FormatValue) =>
  escapeTooltipHtml(formatValue(finiteNumber(value) ?? 0))

export function buildAxisTooltipFormatter(formatValue: FormatValue) {
  return (hovered: TooltipEntry | TooltipEntry[]) => {
    // Brings a single entry and a list into one form. An empty list leaves a box without rows.
    const entries = [hovered].flat()
    const category = escapeTooltipHtml(entries[0]?.axisValueLabel ?? entries[0]?.name ?? '')
    const rows = entries.map((entry) =>
      row(dot(entry.color) + escapeTooltipHtml(entry.seriesName ?? ''), valueOf(entry, formatValue)),
    )
    return box(`<div style="${MUTED}">${category}</div>${rows.join('')}`)
  }
}

export function buildItemTooltipFormatter(formatValue: FormatValue, valueLabel = '') {
  return (hovered: TooltipEntry | TooltipEntry[]) => {
    // The default covers an empty list, which gives an empty title and the value 0.
    const [slice = {}] = [hovered].flat()
    const title = `<div style="${STRONG}">${escapeTooltipHtml(slice.name ?? '')}</div>`
    // A percent of 25 adds (25%) after the value. It needs no escaping, being a number.
    const share = typeof slice.percent === 'number' ? ` (${slice.percent}%)` : ''
    return box(title + row(escapeTooltipHtml(valueLabel), valueOf(slice, formatValue) + share))
  }
}

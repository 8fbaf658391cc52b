/*
 * Turns a chart's type, data and display choices into an option object in the shape ECharts takes.
 * buildChartOption sends a pie one way and bar, line and area another. Both ways settle the
 * legend's position first, because it decides the legend's own settings and also the room left for
 * it: the centre of a pie, or the margins of a grid. Tooltip formatters come from chart-tooltip
 * and colours from the theme passed in. Nothing is kept between calls and the input is not
 * changed.
 */
import type { ChartTheme } from './chart-theme'
import {
  buildAxisTooltipFormatter,
  buildChartTooltipSurface,
  buildItemTooltipFormatter,
  type FormatValue,
} from './chart-tooltip'

export type DataChartType = 'bar' | 'line' | 'area' | 'pie'
export type DataChartSeries = { name: string; data: number[] }
export type DataChartPieItem = { name: string; value: number }
/**
 * Has no 'auto', so code that gets this type can rely on the choice having been made.
 */
type LegendPosition = 'top' | 'bottom' | 'right' | 'none'

export type DataChartInput = {
  type: DataChartType
  categories?: string[]
  series?: DataChartSeries[]
  /** By default the values of the first series, named by the categories. */
  pieItems?: DataChartPieItem[]
  /**
   * Read for bars only; lines and areas are not stacked by it.
   */
  stacked?: boolean
  smooth?: boolean
  showSymbol?: boolean
  legend?: LegendPosition | 'auto'
  /**
   * Any value here, even 0, stops a line chart from fitting its axis to the data. yAxisMax has no
   * such effect.
   */
  yAxisMin?: number
  yAxisMax?: number
  /** In degrees. */
  xAxisLabelRotate?: number
  xAxisLabelFormatter?: (category: string) => string
  yAxisLabelFormatter?: FormatValue
  valueFormatter?: FormatValue
  /** Stands before the value in the tooltip of a pie. */
  tooltipValueLabel?: string
}

/**
 * Uses the locale of the runtime and at most two decimals, so 3.14159 reads 3.14 in English.
 */
export const defaultFormatNumber: FormatValue = (value) =>
  value.toLocaleString(undefined, { maximumFractionDigits: 2 })

/**
 * Keeps the three whole-number channels of a comma-separated rgb() or rgba() colour and replaces
 * any alpha: rgba(1, 2, 3, 0.5) with 0.16 gives rgba(1, 2, 3, 0.16). Any other notation comes back
 * unchanged, so both ends of an area's gradient would then be the same colour.
 */
export function withRgbAlpha(color: string, alpha: number): string {
  const [, channels] = /^rgba?\(\s*(\d+\s*,\s*\d+\s*,\s*\d+)/.exec(color) ?? []
  return channels ? `rgba(${channels}, ${alpha})` : color
}

export function resolveLegendPosition(
  requested: DataChartInput['legend'] = 'auto',
  type: DataChartType,
  seriesCount: number,
): LegendPosition {
  // An explicit choice wins, 'none' included, and so a pie can go without its legend.
  if (requested !== 'auto') return requested
  if (type === 'pie') return 'right'
  return seriesCount > 1 ? 'bottom' : 'none'
}

export function buildLegendConfig(position: LegendPosition, names: string[], theme: ChartTheme) {
  if (position === 'none') return undefined
  const textStyle = { color: theme.text, fontFamily: theme.fontFamily, fontSize: 11 }
  const markers = { icon: 'roundRect', itemWidth: 8, itemHeight: 8, textStyle }
  if (position === 'right') {
    // Long names are cut at 130 so that the column stays beside the pie, whose centre moves left
    // for it.
    const cutOff = { ...textStyle, width: 130, overflow: 'truncate' }
    // textStyle must follow the spread, or the plain style in markers would replace the one that
    // truncates.
    return { ...markers, orient: 'vertical', right: 8, top: 'middle', textStyle: cutOff }
  }
  return { ...markers, data: names, itemGap: 16, ...(position === 'top' ? { top: 0 } : { bottom: 0 }) }
}

export const buildChartOption = (input: DataChartInput, theme: ChartTheme) =>
  input.type === 'pie' ? pieOption(input, theme) : cartesianOption(input, theme)

/**
 * One centre for each legend position: a legend at the right pushes the pie to 36% of the width,
 * one at the bottom lifts it to 45% of the height.
 */
const PIE_CENTERS = {
  right: ['36%', '50%'],
  bottom: ['50%', '45%'],
  top: ['50%', '50%'],
  none: ['50%', '50%'],
}

function pieOption(input: DataChartInput, theme: ChartTheme) {
  const { categories = [], series = [], valueFormatter = defaultFormatNumber } = input
  // An empty pieItems list still counts as given and yields no slices. The || also replaces an
  // empty category with the slice's place.
  const slices =
    input.pieItems ??
    (series[0]?.data ?? []).map((value, index) => ({ name: categories[index] || String(index + 1), value }))
  const legend = resolveLegendPosition(input.legend, 'pie', series.length)
  const names = slices.map(({ name }) => name)
  return {
    color: theme.pie,
    textStyle: { fontFamily: theme.fontFamily },
    legend: buildLegendConfig(legend, names, theme),
    tooltip: {
      ...buildChartTooltipSurface(theme.fontFamily),
      trigger: 'item',
      formatter: buildItemTooltipFormatter(valueFormatter, input.tooltipValueLabel),
    },
    series: [
      {
        type: 'pie',
        data: slices,
        radius: ['52%', '72%'],
        center: PIE_CENTERS[legend],
        itemStyle: { borderRadius: 4, borderWidth: 2, borderColor: theme.surface },
        label: { show: false },
        emphasis: { label: { show: false } },
      },
    ],
  }
}

function cartesianOption(input: DataChartInput, theme: ChartTheme) {
  const { type, categories = [], series = [], valueFormatter = defaultFormatNumber } = input
  // Axis labels follow valueFormatter unless they have a formatter of their own, so this line must
  // come after the one that gives valueFormatter its default.
  const { xAxisLabelRotate: rotate = 0, xAxisLabelFormatter, yAxisLabelFormatter = valueFormatter } = input
  const legend = resolveLegendPosition(input.legend, type, series.length)
  const names = series.map(({ name }) => name)
  const label = { color: theme.text, fontFamily: theme.fontFamily, fontSize: 10 }
  // Room below the plot for unrotated labels, with 16 more for a legend there. Any rotation other
  // than 0 overrides it with 64.
  const bottom = legend === 'bottom' ? 40 : 24
  const band = { type: 'shadow', shadowStyle: { color: 'rgba(128, 128, 128, 0.12)' } }
  return {
    color: theme.series,
    textStyle: { fontFamily: theme.fontFamily },
    legend: buildLegendConfig(legend, names, theme),
    grid: {
      left: 8,
      right: 8,
      top: legend === 'top' ? 36 : 14,
      bottom: rotate ? 64 : bottom,
      outerBoundsMode: 'same',
      outerBoundsContain: 'axisLabel',
    },
    tooltip: {
      ...buildChartTooltipSurface(theme.fontFamily),
      trigger: 'axis',
      formatter: buildAxisTooltipFormatter(valueFormatter),
      ...(type === 'bar' && { axisPointer: band }),
    },
    xAxis: {
      type: 'category',
      data: categories,
      axisTick: { show: false },
      axisLine: { lineStyle: { color: theme.line } },
      axisLabel: { ...label, rotate, formatter: xAxisLabelFormatter },
    },
    yAxis: {
      type: 'value',
      min: input.yAxisMin,
      max: input.yAxisMax,
      scale: type === 'line' && input.yAxisMin === undefined && isFarFromZero(series),
      axisLine: { show: false },
      splitLine: { lineStyle: { color: theme.line } },
      axisLabel: { ...label, formatter: (value: number) => yAxisLabelFormatter(value) },
    },
    series: series.map(({ name, data }, index) => {
      // Colours repeat once the theme runs out: with four of them, the fifth series gets the first
      // again. The theme must hold at least one, as the ! hides an undefined from the compiler.
      const color = theme.series[index % theme.series.length]!
      const look =
        type === 'bar' ? barLook(input, color, index === series.length - 1) : lineLook(input, color)
      return { name, data, ...look }
    }),
  }
}

/** Values that differ little would be a flat line on an axis that starts at zero. */
function isFarFromZero(series: DataChartSeries[]): boolean {
  // A single NaN would turn both Math.min and Math.max into NaN, so gaps are dropped first.
  const values = series.flatMap(({ data }) => data).filter(Number.isFinite)
  // Starting from Infinity, and the largest from -Infinity, makes an empty list fail the largest >
  // smallest test below.
  const smallest = values.reduce((least, value) => Math.min(least, value), Infinity)
  const largest = values.reduce((most, value) => Math.max(most, value), -Infinity)
  // Zero or negative values keep the ordinary axis. For 95 and 100 the ratio is 5 / 100 = 0.05,
  // which fits the axis; for 60 and 100 it is 0.4, which does not.
  return smallest > 0 && largest > smallest && (largest - smallest) / largest < 0.4
}

/**
 * Stacked series share one stack name, which piles them up in series order. The last one therefore
 * lies on top and alone gets round upper corners, while unstacked bars each get their own.
 */
const barLook = ({ stacked }: DataChartInput, color: string, isLast: boolean) => ({
  type: 'bar',
  ...(stacked ? { stack: 'total' } : { barMaxWidth: 32 }),
  itemStyle: { color, borderRadius: !stacked || isLast ? [3, 3, 0, 0] : 0 },
})

/**
 * Serves line and area alike, since an area is a line series with an areaStyle.
 */
function lineLook({ type, smooth = true, showSymbol = false }: DataChartInput, color: string) {
  const colorStops = [
    { offset: 0, color: withRgbAlpha(color, 0.16) },
    { offset: 1, color: withRgbAlpha(color, 0.01) },
  ]
  // Runs from the top (y 0) to the bottom (y2 1), so the stronger stop lies next to the line.
  const fill = { type: 'linear', x: 0, y: 0, x2: 0, y2: 1, colorStops }
  return {
    type: 'line',
    smooth,
    showSymbol,
    symbol: showSymbol ? 'circle' : 'none',
    symbolSize: 5,
    itemStyle: { color },
    lineStyle: { width: 2, color },
    ...(type === 'area' && { areaStyle: { color: fill, opacity: 1 } }),
  }
}

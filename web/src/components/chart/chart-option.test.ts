/*
 * Checks the option object that buildChartOption returns for bar, line, area and pie inputs,
 * without drawing a chart. The helpers wrap bare number lists into named series and pass them with
 * one fixed theme, so the expected colours can be written out. Most checks use toMatchObject and
 * name just the parts under test. The last test goes further and renders the tooltip's HTML into
 * an element, so it needs a DOM.
 */
import { describe, expect, it } from 'vitest'
import { buildChartOption, type DataChartInput } from './chart-option'
import type { ChartTheme } from './chart-theme'

const theme: ChartTheme = {
  bar: 'rgb(1, 2, 3)',
  barMuted: 'grey',
  line: 'silver',
  surface: 'white',
  text: 'grey',
  series: ['rgb(1, 2, 3)', 'grey'],
  pie: ['black'],
  fontFamily: 'Inter',
}
const series = (...lists: number[][]) => lists.map((data, index) => ({ name: `s${index}`, data }))
const option = (input: DataChartInput) => buildChartOption(input, theme)

describe('the option of a chart', () => {
  // The axis is fitted only when the spread is under 0.4 of the largest value: 95 to 100 gives
  // 0.05, while 60 to 100 gives exactly 0.4 and is refused. NaN has to be skipped, and a lone
  // value has no spread.
  it.each<[DataChartInput, boolean]>([
    [{ type: 'line', series: series([95], [100, NaN]) }, true],
    [{ type: 'line', series: series([0, 100]) }, false],
    [{ type: 'line', series: series([60, 100]) }, false],
    [{ type: 'line', series: series([95]) }, false],
    [{ type: 'line', series: series([95, 100]), yAxisMin: 0 }, false],
    [{ type: 'area', series: series([95, 100]) }, false],
    [{ type: 'bar', series: series([95, 100]) }, false],
  ])('fits the axis only to a line far from zero: %j', (input, scale) => {
    expect(option(input)).toMatchObject({ yAxis: { scale } })
  })

  // The input is partial because the test adds the bar type. Rotated labels take 64 whether or not
  // a legend stands below them.
  it.each<[Partial<DataChartInput>, object]>([
    [{ series: series([1]) }, { legend: undefined, grid: { top: 14, bottom: 24 } }],
    [{ series: series([1], [2]) }, { legend: { bottom: 0 }, grid: { bottom: 40 } }],
    [{ series: series([1], [2]), xAxisLabelRotate: 30 }, { grid: { bottom: 64 } }],
    [{ legend: 'top' }, { legend: { top: 0 }, grid: { top: 36, bottom: 24 } }],
  ])('leaves room for legend and labels: %j', (input, expected) => {
    expect(option({ type: 'bar', ...input })).toMatchObject(expected)
  })

  it('rounds only the top of a stack', () => {
    expect(option({ type: 'bar', stacked: true, series: series([1], [2]) }).series).toMatchObject([
      { stack: 'total', itemStyle: { borderRadius: 0 } },
      { stack: 'total', itemStyle: { borderRadius: [3, 3, 0, 0] } },
    ])
  })

  it('fades an area in its own colour', () => {
    // The first theme colour is an rgb() string since withRgbAlpha returns a name such as grey
    // unchanged, without any fade.
    const colorStops = [{ color: 'rgba(1, 2, 3, 0.16)' }, { color: 'rgba(1, 2, 3, 0.01)' }]
    expect(option({ type: 'area', series: series([1]) }).series).toMatchObject([
      { areaStyle: { color: { colorStops } } },
    ])
  })

  it('names slices by their category or their place', () => {
    // The second list is ignored, and the slice without a category takes its one-based place, 2.
    expect(option({ type: 'pie', categories: ['Rent'], series: series([3, 4], [9]) }).series).toMatchObject([
      {
        center: ['36%', '50%'],
        data: [
          { name: 'Rent', value: 3 },
          { name: '2', value: 4 },
        ],
      },
    ])
  })

  it.each(['bar', 'pie'] as const)('shows markup in the tooltip of a %s as text', (type) => {
    const markup = `<img src=x onerror="a&b">'`
    const { tooltip } = option({ type, tooltipValueLabel: markup, valueFormatter: (value) => value + markup })
    const shown = document.createElement('div')
    // The colour starts with a quote and a bracket, which would end the style attribute of the dot
    // if they were not escaped. The value is no number, so the formatter gets 0.
    shown.innerHTML = tooltip.formatter({
      name: markup,
      seriesName: markup,
      color: `">${markup}`,
      value: 'x',
    })
    expect(shown.querySelector('img')).toBeNull()
    expect(shown.textContent).toBe(`${markup}${markup}0${markup}`)
  })
})

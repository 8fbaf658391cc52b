/** Reads the chart's non-public state. If an update of the library hides it, the functions return undefined. */
import type { EChartsType } from 'echarts/core'
import type { Point } from './graph-geometry'

interface GraphSeries {
  get: (setting: 'zoom' | 'center') => unknown
  getData: () => { getItemLayout: (index: number) => Point }
  coordinateSystem: { dataToPoint: (point: Point) => unknown }
}

function readSeries<Value>(chart: EChartsType, read: (series: GraphSeries) => Value): Value | undefined {
  try {
    const inner = chart as unknown as { getModel: () => { getSeriesByIndex: (index: number) => GraphSeries } }
    return read(inner.getModel().getSeriesByIndex(0))
  } catch {
    // Reading also fails while the chart has no option yet.
    return undefined
  }
}

function asPoint(value: unknown): Point | undefined {
  const [x = NaN, y = NaN] = Array.from(value as ArrayLike<unknown>, Number)
  return Number.isFinite(x) && Number.isFinite(y) ? [x, y] : undefined
}

export function readSeriesZoom(chart: EChartsType): number {
  const zoom = Number(readSeries(chart, (series) => series.get('zoom')))
  return Number.isFinite(zoom) && zoom > 0 ? zoom : 1
}

export const readSeriesCenter = (chart: EChartsType) =>
  readSeries(chart, (series) => asPoint(series.get('center')))

export const readNodePixel = (chart: EChartsType, index: number) =>
  readSeries(chart, (series) =>
    asPoint(series.coordinateSystem.dataToPoint(series.getData().getItemLayout(index))),
  )

/** Prints a figure beside a plain baseline of the same run: computers differ, ratios hardly do. */
export function report(what: string, ours: number, baseline: number, unit: string, baselineIs: string) {
  const figure = (value: number) => `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`
  console.log(
    `${what}: ${figure(ours)}, ${(ours / baseline).toFixed(1)} times ${baselineIs} (${figure(baseline)})`,
  )
}

export const median = (values: number[]) => percentile(values, 0.5)

export function percentile(values: number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN
}

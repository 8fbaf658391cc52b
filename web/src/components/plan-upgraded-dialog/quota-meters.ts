/*
 * Turns the quotas before and after a plan change into display rows for processor, memory and
 * disk. Each row pairs the formatted new limit with its gain and with the old limit's share of the
 * new one, for drawing a bar.
 */
import type { PlanQuota } from '@/composables/api/billing/billing-types'
import { formatMetricBytes } from '@/utils/format-bytes'
import type { Translate } from '@/utils/translate'

const cores = (millicores: number) => Math.round(millicores / 1000)

/** The gain without the total's unit: beside "8.0 GiB", a gain of 4 GiB reads "4". */
function byteGain(gain: number, total: number): string {
  // A gain of 512.0 MiB beside "8.0 GiB" keeps its unit and reads "512 MiB", as the units differ.
  const [amount = '', unit] = formatMetricBytes(gain).split(' ')
  const figure = amount.replace(/\.0$/, '')
  return formatMetricBytes(total).endsWith(` ${unit}`) ? figure : `${figure} ${unit}`
}

/** The limits of a new plan, with how much each has grown. */
export function quotaMeters(
  before: PlanQuota | null | undefined,
  after: PlanQuota | null | undefined,
  t: Translate,
) {
  const bytes = { value: formatMetricBytes, gain: byteGain }
  const kinds = [
    {
      key: 'cpu',
      field: 'cpuMillicores',
      label: t('billing.planUpgraded.cpu'),
      value: (total: number) => t('bots.overview.runtimeCpuCores', { count: cores(total) }),
      gain: (gain: number) => String(cores(gain)),
    },
    { key: 'memory', field: 'memoryBytes', label: t('billing.planUpgraded.memory'), ...bytes },
    { key: 'storage', field: 'storageBytes', label: t('billing.planUpgraded.disk'), ...bytes },
  ] as const
  return kinds.flatMap(({ key, field, label, value, gain }) => {
    // A limit that is absent or zero gets no row, which also keeps the division below from
    // dividing by zero.
    const total = after?.[field]
    if (!total) return []
    // An unknown or larger old limit counts as equal to the new one: no gain, share 1. From 4 to 8
    // the gain is 4 and the share 0.5.
    const old = Math.min(before?.[field] ?? total, total)
    return [
      {
        key,
        label,
        value: value(total),
        gain: old < total ? gain(total - old, total) : '',
        oldShare: old / total,
      },
    ]
  })
}

/** How large a bot's cloud computer may be within its team's quota. */
import type { ComputerClass } from '@tavro/sdk'

export const bytesPerGiB = 1024 ** 3

export interface Capacity {
  cpuMillicores: number
  memoryBytes: number
}

export interface CapacityClass extends Capacity {
  code: string
  name: string
}

export const toCapacityClass = ({
  code,
  name,
  cpu_millicores,
  memory_bytes,
}: ComputerClass): CapacityClass => ({
  code,
  name,
  cpuMillicores: cpu_millicores,
  memoryBytes: memory_bytes,
})

type Amount = number | null | undefined
type CapacityInputs = Partial<
  Record<`${'max' | 'used' | 'current'}${'CpuMillicores' | 'MemoryBytes'}`, Amount>
>

const roomLeft = (max: Amount, used: Amount, own: Amount) =>
  typeof max === 'number' && typeof used === 'number' && typeof own === 'number' ? max - (used - own) : null

/**
 * What the quota leaves for the bot, together with what the bot holds now. Negative for a team over its quota; null
 * when a figure is unknown.
 */
export function capacityHeadroom(inputs: CapacityInputs): Capacity | null {
  const cpuMillicores = roomLeft(
    inputs.maxCpuMillicores,
    inputs.usedCpuMillicores,
    inputs.currentCpuMillicores,
  )
  const memoryBytes = roomLeft(inputs.maxMemoryBytes, inputs.usedMemoryBytes, inputs.currentMemoryBytes)
  return cpuMillicores === null || memoryBytes === null ? null : { cpuMillicores, memoryBytes }
}

export const fitsHeadroom = (target: Capacity, headroom: Capacity) =>
  target.cpuMillicores <= headroom.cpuMillicores && target.memoryBytes <= headroom.memoryBytes

/** The largest class that the quota pays for and that gives more without taking anything away. */
export function affordableUpgrade(
  classes: readonly CapacityClass[],
  current: Partial<Capacity>,
  headroom: Capacity,
): CapacityClass | null {
  const present = { cpuMillicores: current.cpuMillicores ?? 0, memoryBytes: current.memoryBytes ?? 0 }
  const [largest] = classes
    .filter((offer) => fitsHeadroom(present, offer) && !fitsHeadroom(offer, present))
    .filter((offer) => fitsHeadroom(offer, headroom))
    .toSorted((one, other) => other.cpuMillicores - one.cpuMillicores || other.memoryBytes - one.memoryBytes)
  return largest ?? null
}

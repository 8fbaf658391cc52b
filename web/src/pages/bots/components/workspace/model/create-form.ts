/** The choices for a new workspace on a self-hosted server, and what a bot remembers of its last one. */
import type { ContainerCreateRequest } from '@tavro/sdk'
import { reactive } from 'vue'
import { shortenImageRef } from '@/utils/image-ref'
import { asRecord, asText, trimmedText } from '@/utils/records'

const distinctNames = (names: unknown[]) => [
  ...new Set(names.map((name) => trimmedText(name)).filter(Boolean)),
]

export const parseCDIDevices = (text: string) => distinctNames(text.split(/[\r\n,]/))

export const rememberedWorkspaceImage = (metadata: unknown) =>
  shortenImageRef(asText(asRecord(asRecord(metadata).workspace).image))

export function rememberedWorkspaceGPU(metadata: unknown) {
  const workspace = asRecord(asRecord(metadata).workspace)
  const { devices } = asRecord(workspace.gpu)
  return {
    exists: Object.hasOwn(workspace, 'gpu'),
    devices: Array.isArray(devices) ? distinctNames(devices) : [],
  }
}

/**
 * The server doesn't tell whether it has kept the files of a deleted workspace, so a new one asks for them. That holds
 * after a deletion without them, too: another window may have made and deleted a workspace since.
 */
const EMPTY_FIELDS = { image: '', restoresData: true, usesGpu: false, deviceText: '' }

export type CreateForm = ReturnType<typeof createCreateForm>

export function createCreateForm() {
  const fields = reactive({ ...EMPTY_FIELDS })
  const prefilled = { image: false, gpu: false }
  let remembersGpu = false

  /** Fills in what the bot remembers, each choice once, and none that the user has made. */
  function prefill(botMetadata: unknown) {
    const image = rememberedWorkspaceImage(botMetadata)
    const { exists, devices } = rememberedWorkspaceGPU(botMetadata)
    remembersGpu = exists
    if (!prefilled.image && image && !fields.image.trim()) {
      fields.image = image
      prefilled.image = true
    }
    if (!prefilled.gpu && exists && !fields.usesGpu && !fields.deviceText.trim()) {
      fields.usesGpu = devices.length > 0
      fields.deviceText = devices.join('\n')
      prefilled.gpu = true
    }
  }

  function presetAfterRemoval(image: string | undefined) {
    fields.image = shortenImageRef(image)
    prefilled.image = fields.image !== ''
  }

  /** An empty device list makes the server forget the remembered one. */
  function toRequest(): ContainerCreateRequest {
    const devices = fields.usesGpu ? parseCDIDevices(fields.deviceText) : []
    return {
      restore_data: fields.restoresData,
      image: fields.image.trim() || undefined,
      gpu: fields.usesGpu || remembersGpu ? { devices } : undefined,
    }
  }

  return {
    fields,
    prefill,
    presetAfterRemoval,
    toRequest,
    lacksDevices: () => fields.usesGpu && parseCDIDevices(fields.deviceText).length === 0,
    /** For when there is a workspace again, whose files may be kept in their turn. */
    allowPrefill() {
      Object.assign(prefilled, { image: false, gpu: false })
      fields.restoresData = true
    },
    clear: () => Object.assign(fields, EMPTY_FIELDS),
  }
}

import type { Model, ModelConfig } from '@tavro/sdk'
import { matchesSearch } from './matches-search'
import { asRecord, trimmedText } from './records'

/** What pickers and settings store for a model. */
export const modelValueOf = (model: Model) => model.id || model.model_id

export const modelNameOf = (model: Model) => model.name || model.model_id

/** Finds a model by its own id or its vendor's. */
export const findModel = (models: readonly Model[], id: string) =>
  id ? models.find((model) => model.id === id || model.model_id === id) : undefined

export const modelAccepts = (config: ModelConfig | null | undefined, modality: string) =>
  config?.modalities?.input?.includes(modality) ?? false

export const modelProduces = (config: ModelConfig | null | undefined, modality: string) =>
  config?.modalities?.output?.includes(modality) ?? false

export const getModelDescription = (config: unknown) => trimmedText(asRecord(config).description) || undefined

export const matchesModelSearch = matchesSearch

export const isChatModelType = (type: string | undefined) => ['', 'chat'].includes(trimmedText(type))

/** The team's id of the platform's default model, which the platform names by the vendor's id. */
export function resolvePlatformDefaultChatModelId(
  models: readonly Model[],
  defaultModelSlug: string | undefined,
) {
  const slug = trimmedText(defaultModelSlug)
  if (!slug) return ''
  return trimmedText(
    models.find(({ model_id, type }) => model_id.trim() === slug && isChatModelType(type))?.id,
  )
}

/** Speech, transcription and video providers share their cards and their pane. This table holds all that differs. */
import {
  getSpeechProvidersById,
  getSpeechProvidersByIdModels,
  getSpeechProvidersMeta,
  postSpeechProvidersByIdImportModels,
  putSpeechModelsById,
  getTranscriptionProvidersById,
  getTranscriptionProvidersByIdModels,
  getTranscriptionProvidersMeta,
  postTranscriptionProvidersByIdImportModels,
  putTranscriptionModelsById,
  getVideoProvidersById,
  getVideoProvidersByIdModels,
  getVideoProvidersMeta,
  postVideoProvidersByIdImportModels,
  putVideoModelsById,
  type ProviderMeta,
} from '@tavro/sdk'
import type { MediaDomain } from '@/composables/api/useProviderLists'

export const DOMAIN_SPECS = {
  speech: {
    getProviderDetail: getSpeechProvidersById,
    getMeta: getSpeechProvidersMeta,
    getProviderModels: getSpeechProvidersByIdModels,
    importModels: postSpeechProvidersByIdImportModels,
    updateModel: putSpeechModelsById,
    metaModels: 'synthesis_models',
    metaDefaultModel: 'default_synthesis_model',
    modelsTitleKey: 'speech.synthesis.models',
  },
  transcription: {
    getProviderDetail: getTranscriptionProvidersById,
    getMeta: getTranscriptionProvidersMeta,
    getProviderModels: getTranscriptionProvidersByIdModels,
    importModels: postTranscriptionProvidersByIdImportModels,
    updateModel: putTranscriptionModelsById,
    metaModels: 'transcription_models',
    metaDefaultModel: 'default_transcription_model',
    modelsTitleKey: 'transcription.models',
  },
  video: {
    getProviderDetail: getVideoProvidersById,
    getMeta: getVideoProvidersMeta,
    getProviderModels: getVideoProvidersByIdModels,
    importModels: postVideoProvidersByIdImportModels,
    updateModel: putVideoModelsById,
    metaModels: 'models',
    metaDefaultModel: 'default_model',
    modelsTitleKey: 'video.models',
  },
} as const

/** The heads of the cache entries that hold a domain's models. */
export const modelKeysOf = (domain: MediaDomain) => [`${domain}-provider-models`, `${domain}-models`]

/** A model that the server doesn't describe gets the form of the default model, or else of the first. */
export function getModelSchema(domain: MediaDomain, meta: ProviderMeta | undefined, modelId: string) {
  const { metaModels, metaDefaultModel } = DOMAIN_SPECS[domain]
  const models = meta?.[metaModels] ?? meta?.models ?? []
  const defaultId = meta?.[metaDefaultModel] ?? meta?.default_model
  const model =
    models.find(({ id }) => id === modelId) ?? models.find(({ id }) => id === defaultId) ?? models[0]
  return model?.config_schema ?? model?.capabilities?.config_schema
}

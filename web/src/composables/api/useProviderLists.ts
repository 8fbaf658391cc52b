/** The team's search, fetch, speech, transcription and video providers. The providers page keeps these entries fresh. */
import {
  getFetchProviders,
  getSearchProviders,
  getSpeechModels,
  getSpeechProviders,
  getTranscriptionModels,
  getTranscriptionProviders,
  getVideoModels,
  getVideoProviders,
} from '@tavro/sdk'
import { useQuery } from '@/lib/query'

export type WebProviderKind = 'search' | 'fetch'
export type MediaDomain = 'speech' | 'transcription' | 'video'

const WEB_PROVIDERS = { search: getSearchProviders, fetch: getFetchProviders }
const MEDIA_PROVIDERS = {
  speech: getSpeechProviders,
  transcription: getTranscriptionProviders,
  video: getVideoProviders,
}
const MEDIA_MODELS = { speech: getSpeechModels, transcription: getTranscriptionModels, video: getVideoModels }

/** A server may write an empty list as null. */
export const listOf = <Item>({ data }: { data: Item[] }): Item[] => (Array.isArray(data) ? data : [])

export const useWebProvidersQuery = (kind: WebProviderKind) =>
  useQuery({
    key: [`${kind}-providers`],
    query: async ({ signal }) => listOf(await WEB_PROVIDERS[kind]({ signal, throwOnError: true })),
  })

export const useMediaProvidersQuery = (domain: MediaDomain) =>
  useQuery({
    key: [`${domain}-providers`],
    query: async ({ signal }) => listOf(await MEDIA_PROVIDERS[domain]({ signal, throwOnError: true })),
  })

export const useMediaModelsQuery = (domain: MediaDomain) =>
  useQuery({
    key: [`${domain}-models`],
    query: async ({ signal }) => listOf(await MEDIA_MODELS[domain]({ signal, throwOnError: true })),
  })

import { randomUUID } from 'node:crypto'
import type { MediaModelInput } from '@tavro/sdk'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { bytes } from '../../core/reply'
import { dataPlane, get, post, put } from '../../core/route'
import { catalogOf, providerRecord, usableModels } from '../../world/models'
import { ownProvider, requireManager, type TeamCall } from '../../world/providers/access'
import { domainOf, type MediaDomain, metaOf, templateOfDriver } from '../../world/providers/templates'
import { reachVendor } from '../../world/providers/vendors'
import { speak } from '../../world/providers/voice'

const LONGEST_TEST_TEXT = 500

function handlersOf(domain: MediaDomain, missing: { provider: string; model: string }) {
  const catalog = ({ state, team }: TeamCall) => catalogOf(state, team.id)
  const providersOf = (call: TeamCall) =>
    catalog(call).providers.filter(({ client_type }) => domainOf(client_type) === domain)

  function provider(call: TeamCall) {
    const found = providersOf(call).find(({ id }) => id === call.params.id)
    if (!found) throw new Failure(404, missing.provider)
    return found
  }

  function model(call: TeamCall) {
    const found = catalog(call).models.find(({ id, type }) => id === call.params.id && type === domain)
    if (!found) throw new Failure(404, missing.model)
    return found
  }

  function providerModels(call: TeamCall) {
    const { id } = provider(call)
    return catalog(call).models.filter(({ provider_id }) => provider_id === id)
  }

  return {
    providers: (call: TeamCall) => providersOf(call).map(providerRecord),
    meta: () => metaOf(domain),
    provider: (call: TeamCall) => providerRecord(provider(call)),
    providerModels,
    models: (call: TeamCall) => usableModels(catalog(call), [domain]),
    model,
    importModels(call: TeamCall) {
      requireManager(call)
      const { id: provider_id, client_type } = provider(call)
      const offered = templateOfDriver(client_type)?.models ?? []
      const known = providerModels(call).map(({ model_id }) => model_id)
      const added = offered.filter(({ model_id }) => !known.includes(model_id))
      catalog(call).models.push(
        ...added.map((each) => ({ ...each, id: randomUUID(), provider_id, enable: true })),
      )
      return { created: added.length, skipped: offered.length - added.length }
    },
    updateModel(call: Call<MediaModelInput>) {
      requireManager(call)
      const { name, config } = call.body()
      return Object.assign(model(call), { name: name || undefined, config })
    },
  }
}

const speech = handlersOf('speech', { provider: 'tts_provider.not_found', model: 'tts_model.not_found' })
const transcription = handlersOf('transcription', {
  provider: 'provider.not_found',
  model: 'transcription_model.not_found',
})
const video = handlersOf('video', { provider: 'video_provider.not_found', model: 'video_model.not_found' })

export default dataPlane(
  get('/speech-providers', speech.providers),
  get('/speech-providers/meta', speech.meta),
  get('/speech-providers/{id}', speech.provider),
  get('/speech-providers/{id}/models', speech.providerModels),
  post('/speech-providers/{id}/import-models', speech.importModels),
  get('/speech-models', speech.models),
  get('/speech-models/{id}', speech.model),
  put('/speech-models/{id}', speech.updateModel),

  get('/transcription-providers', transcription.providers),
  get('/transcription-providers/meta', transcription.meta),
  get('/transcription-providers/{id}', transcription.provider),
  get('/transcription-providers/{id}/models', transcription.providerModels),
  post('/transcription-providers/{id}/import-models', transcription.importModels),
  get('/transcription-models', transcription.models),
  get('/transcription-models/{id}', transcription.model),
  put('/transcription-models/{id}', transcription.updateModel),

  get('/video-providers', video.providers),
  get('/video-providers/meta', video.meta),
  get('/video-providers/{id}', video.provider),
  get('/video-providers/{id}/models', video.providerModels),
  post('/video-providers/{id}/import-models', video.importModels),
  get('/video-models', video.models),
  get('/video-models/{id}', video.model),
  put('/video-models/{id}', video.updateModel),

  post('/speech-models/{id}/test', (call) => {
    const { text, config = {} } = call.body('text')
    if (text.length > LONGEST_TEST_TEXT) throw new Failure(413, 'http.payload_too_large')
    reachVendor(call.state, ownProvider(call, speech.model(call).provider_id))
    return bytes(speak(text, config), 'audio/wav')
  }),

  /** Nothing is transcribed: the text tells what arrived. */
  post('/transcription-models/{id}/test', async (call) => {
    reachVendor(call.state, ownProvider(call, transcription.model(call).provider_id))
    const file = (await call.form()).get('file')
    if (!(file instanceof Blob)) throw new Failure(400, 'request.field_required', { field: 'file' })
    if (!file.type.startsWith('audio/')) throw new Failure(415, 'http.unsupported_media_type')
    return { text: `This is "${file.name}", a recording of ${file.size} bytes.`, language: 'en' }
  }),
)

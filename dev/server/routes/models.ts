import { dataPlane, get } from '../core/route'
import { slice } from '../core/state'
import { stableId } from '../seed/sections'

const managed = stableId('provider tavro')
const own = stableId('provider openai')

const providers = slice('providers', () => [
  { id: managed, name: 'Tavro', client_type: 'openai-responses', icon: 'tavro', enable: true, managed: true },
  {
    id: own,
    name: 'OpenAI',
    client_type: 'openai-responses',
    icon: 'openai',
    enable: true,
    config: { base_url: 'https://api.openai.com/v1', api_key: '********' },
    metadata: {},
  },
])

/** A chat model; without efforts it doesn't reason. */
function model(provider_id: string, model_id: string, name: string, description: string, efforts: string[]) {
  const reasons = efforts.length > 0
  return {
    id: stableId(`model ${model_id}`),
    model_id,
    name,
    provider_id,
    type: 'chat',
    enable: true,
    config: {
      schema_version: 2,
      description,
      modalities: { input: ['text', 'image', 'pdf'], output: ['text'] },
      tool_call: true,
      context_window: 200_000,
      max_output_tokens: 16_000,
      ...(reasons && { reasoning: { efforts, toggle: true, default: { enabled: true, effort: 'medium' } } }),
    },
    reasoning: {
      supported: reasons,
      efforts,
      can_disable: reasons,
      default_off: false,
      default_effort: reasons ? 'medium' : '',
    },
  }
}

const models = slice('models', () => [
  model(managed, 'swift', 'Swift', 'Fast answers for everyday questions', []),
  model(managed, 'deep', 'Deep', 'Thinks first: for code, numbers and long texts', ['low', 'medium', 'high']),
  model(own, 'gpt-4.1', 'GPT-4.1', 'With your own key', []),
])

export default dataPlane(
  get('/providers', ({ state }) => providers(state)),
  get('/models', ({ state }) => models(state)),
)

/**
 * Holds the table of known providers, with what is needed to prefill a new one: a client type, a
 * base address and the name of the server's template. A row's `clientType` ties it to the table of
 * client types, and its `domain` sorts it into language models, speech, transcription or video.
 * The optional flags mark rows that differ from the usual case of a provider with an API key and
 * an address. Nothing is computed here; the rows are plain data.
 */
export type ProviderDomain = 'llm' | 'speech' | 'transcription' | 'video'

/**
 * A company that serves several domains has one row for each, since client type, address and
 * template can differ between them. OpenRouter has four.
 */
export interface ProviderPreset {
  /**
   * Unique across all domains, not just within one: `openrouter`, `openrouter-video`,
   * `openrouter-speech` and `openrouter-transcription` are separate entries.
   */
  id: string
  /**
   * Not unique, so never look a preset up by it: the language model row and the video row of
   * OpenRouter have the same name.
   */
  name: string
  /** Another name that people search for. */
  registryName?: string
  /**
   * Must equal a `value` in the client type table. It is a plain string, so the compiler does not
   * catch a misspelt one. Several rows may share a type, as the many that use `openai-completions`
   * do. In the speech, transcription and video rows it equals the `id`.
   */
  clientType: string
  /** Empty where the address is not certain: API keys go there. */
  baseUrl: string
  /** The server's template file for the same provider. */
  source: string
  /**
   * Set on the speech, transcription and video rows and absent from the language model rows. It
   * can differ from the id: `edge-speech` uses `microsoft`, and `microsoft-speech` uses
   * `azure-color`.
   */
  icon?: string
  /**
   * The rows only ever set this to false: for the two local servers, the two that sign in with a
   * device code, and Edge speech.
   */
  requiresApiKey?: boolean
  /**
   * Also only ever false, on `edge-speech` and `microsoft-speech`. An empty `baseUrl` does not
   * imply it: `minimax-speech` has an empty address and no flag.
   */
  requiresBaseUrl?: boolean
  /** "llm" when absent. */
  domain?: ProviderDomain
}

/**
 * Language models come first and need no `domain`; the video, speech and transcription rows after
 * them must name theirs, or they would count as language models. Addresses are not uniform, so do
 * not derive one from another: OpenRouter ends in `/api/v1` for chat but in `/api` for video,
 * Anthropic has no version path, and Alibaba Cloud speech uses a WebSocket address. The parts in
 * angle brackets, `<account_id>` and `<resource>`, differ for each customer and must be filled in
 * before use. `source` is written out because it does not always follow the id: `openai-codex` has
 * `codex.yaml`.
 */
export const providerPresets: readonly ProviderPreset[] = [
  { id: 'opencode-go', name: 'OpenCode Go', clientType: 'opencode-go', baseUrl: 'https://opencode.ai/zen/go/v1', source: 'opencode-go.yaml' },
  { id: 'openai', name: 'OpenAI', clientType: 'openai-responses', baseUrl: 'https://api.openai.com/v1', source: 'openai.yaml' },
  { id: 'anthropic', name: 'Anthropic', clientType: 'anthropic-messages', baseUrl: 'https://api.anthropic.com', source: 'anthropic.yaml' },
  { id: 'openrouter', name: 'OpenRouter', clientType: 'openai-completions', baseUrl: 'https://openrouter.ai/api/v1', source: 'openrouter.yaml' },
  { id: 'zai', name: 'Z.AI GLM', clientType: 'openai-completions', baseUrl: 'https://api.z.ai/api/paas/v4', source: 'zai.yaml', registryName: '智谱AI / Z.AI / GLM' },
  { id: 'zhipu', name: 'Zhipu AI', clientType: 'openai-completions', baseUrl: 'https://open.bigmodel.cn/api/paas/v4', source: 'zhipu.yaml', registryName: '智谱AI / BigModel / GLM' },
  { id: 'together', name: 'Together AI', clientType: 'openai-completions', baseUrl: 'https://api.together.xyz/v1', source: 'together.yaml' },
  { id: 'fireworks', name: 'Fireworks AI', clientType: 'openai-completions', baseUrl: 'https://api.fireworks.ai/inference/v1', source: 'fireworks.yaml' },
  { id: 'perplexity', name: 'Perplexity', clientType: 'openai-completions', baseUrl: 'https://api.perplexity.ai', source: 'perplexity.yaml' },
  { id: 'cerebras', name: 'Cerebras', clientType: 'openai-completions', baseUrl: 'https://api.cerebras.ai/v1', source: 'cerebras.yaml' },
  { id: 'cloudflare', name: 'Cloudflare Workers AI', clientType: 'openai-completions', baseUrl: 'https://api.cloudflare.com/client/v4/accounts/<account_id>/ai/v1', source: 'cloudflare.yaml' },
  { id: 'azure-openai', name: 'Azure OpenAI', clientType: 'openai-completions', baseUrl: 'https://<resource>.openai.azure.com/openai/v1', source: 'azure-openai.yaml' },
  { id: 'google', name: 'Google Gemini', clientType: 'google-generative-ai', baseUrl: 'https://generativelanguage.googleapis.com/v1beta', source: 'google.yaml', registryName: 'Google' },
  { id: 'deepseek', name: 'DeepSeek', clientType: 'openai-completions', baseUrl: 'https://api.deepseek.com/v1', source: 'deepseek.yaml' },
  { id: 'moonshot', name: 'Moonshot', clientType: 'openai-completions', baseUrl: 'https://api.moonshot.cn/v1', source: 'moonshot.yaml' },
  { id: 'minimax', name: 'MiniMax', clientType: 'openai-completions', baseUrl: 'https://api.minimax.io/v1', source: 'minimax.yaml', registryName: 'Minimax' },
  { id: 'xai', name: 'xAI Grok', clientType: 'openai-responses', baseUrl: 'https://api.x.ai/v1', source: 'xai.yaml', registryName: 'xAI (Grok)' },
  { id: 'groq', name: 'Groq', clientType: 'openai-completions', baseUrl: 'https://api.groq.com/openai/v1', source: 'groq.yaml' },
  { id: 'mistral', name: 'Mistral', clientType: 'openai-completions', baseUrl: 'https://api.mistral.ai/v1', source: 'mistral.yaml' },
  { id: 'qwen', name: 'Aliyun Bailian', clientType: 'openai-completions', baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1', source: 'qwen.yaml' },
  { id: 'huggingface', name: 'HuggingFace', clientType: 'openai-completions', baseUrl: 'https://router.huggingface.co/hf-inference/v1', source: 'huggingface.yaml' },
  { id: 'ollama', name: 'Ollama', clientType: 'openai-completions', baseUrl: 'http://127.0.0.1:11434/v1', source: 'ollama.yaml', requiresApiKey: false },
  { id: 'lmstudio', name: 'LM Studio', clientType: 'openai-completions', baseUrl: 'http://127.0.0.1:1234/v1', source: 'lmstudio.yaml', requiresApiKey: false },
  { id: 'newapi', name: 'New API', clientType: 'openai-completions', baseUrl: 'https://new-api.example/v1', source: 'newapi.yaml' },
  { id: 'openai-codex', name: 'OpenAI Codex', clientType: 'openai-codex', baseUrl: 'https://chatgpt.com/backend-api', source: 'codex.yaml', requiresApiKey: false },
  { id: 'github-copilot', name: 'GitHub Copilot', clientType: 'github-copilot', baseUrl: '', source: 'github-copilot.yaml', requiresApiKey: false },
  { id: 'openrouter-video', name: 'OpenRouter', clientType: 'openrouter-video', baseUrl: 'https://openrouter.ai/api', source: 'openrouter-video.yaml', icon: 'openrouter', domain: 'video' },
  { id: 'modelark-video', name: 'ModelArk', clientType: 'modelark-video', baseUrl: 'https://ark.ap-southeast.bytepluses.com/api/v3', source: 'modelark-video.yaml', icon: 'modelark-color', domain: 'video' },
  { id: 'volcengine-video', name: 'Volcengine', clientType: 'volcengine-video', baseUrl: 'https://ark.cn-beijing.volces.com/api/v3', source: 'volcengine-video.yaml', icon: 'volcengine-color', domain: 'video' },
  { id: 'edge-speech', name: 'Microsoft Edge', clientType: 'edge-speech', baseUrl: '', source: 'edge.yaml', registryName: 'Edge', icon: 'microsoft', domain: 'speech', requiresApiKey: false, requiresBaseUrl: false },
  { id: 'openai-speech', name: 'OpenAI Speech', clientType: 'openai-speech', baseUrl: 'https://api.openai.com/v1', source: 'openai-speech.yaml', icon: 'openai', domain: 'speech' },
  { id: 'openrouter-speech', name: 'OpenRouter Speech', clientType: 'openrouter-speech', baseUrl: 'https://openrouter.ai/api/v1', source: 'openrouter-speech.yaml', icon: 'openrouter', domain: 'speech' },
  { id: 'elevenlabs-speech', name: 'ElevenLabs Speech', clientType: 'elevenlabs-speech', baseUrl: 'https://api.elevenlabs.io', source: 'elevenlabs-speech.yaml', icon: 'elevenlabs', domain: 'speech' },
  { id: 'deepgram-speech', name: 'Deepgram Speech', clientType: 'deepgram-speech', baseUrl: 'https://api.deepgram.com', source: 'deepgram-speech.yaml', icon: 'deepgram', domain: 'speech' },
  { id: 'minimax-speech', name: 'MiniMax Speech', clientType: 'minimax-speech', baseUrl: '', source: 'minimax-speech.yaml', icon: 'minimax-color', domain: 'speech' },
  { id: 'volcengine-speech', name: 'Volcengine Speech', clientType: 'volcengine-speech', baseUrl: '', source: 'volcengine-speech.yaml', icon: 'volcengine-color', domain: 'speech' },
  { id: 'alibabacloud-speech', name: 'Alibaba Cloud Speech', clientType: 'alibabacloud-speech', baseUrl: 'wss://dashscope.aliyuncs.com/api-ws/v1/inference/', source: 'alibabacloud-speech.yaml', icon: 'bailian-color', domain: 'speech' },
  { id: 'microsoft-speech', name: 'Microsoft Speech', clientType: 'microsoft-speech', baseUrl: '', source: 'microsoft-speech.yaml', registryName: 'Azure', icon: 'azure-color', domain: 'speech', requiresBaseUrl: false },
  { id: 'openai-transcription', name: 'OpenAI Transcription', clientType: 'openai-transcription', baseUrl: 'https://api.openai.com/v1', source: 'openai-transcription.yaml', icon: 'openai', domain: 'transcription' },
  { id: 'openrouter-transcription', name: 'OpenRouter Transcription', clientType: 'openrouter-transcription', baseUrl: 'https://openrouter.ai/api/v1', source: 'openrouter-transcription.yaml', icon: 'openrouter', domain: 'transcription' },
  { id: 'elevenlabs-transcription', name: 'ElevenLabs Transcription', clientType: 'elevenlabs-transcription', baseUrl: 'https://api.elevenlabs.io', source: 'elevenlabs-transcription.yaml', icon: 'elevenlabs', domain: 'transcription' },
  { id: 'deepgram-transcription', name: 'Deepgram Transcription', clientType: 'deepgram-transcription', baseUrl: 'https://api.deepgram.com', source: 'deepgram-transcription.yaml', icon: 'deepgram', domain: 'transcription' },
  { id: 'google-transcription', name: 'Google Transcription', clientType: 'google-transcription', baseUrl: 'https://generativelanguage.googleapis.com/v1beta', source: 'google-transcription.yaml', icon: 'google-color', domain: 'transcription' },
]

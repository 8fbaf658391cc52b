/**
 * Which artwork each logo is made of, by family.
 *
 * 'ai:NAME'     @lobehub/icons-static-svg, in one colour or, where NAME ends in -color, in the brand's
 * 'brand:NAME'  @iconify-json/simple-icons, in one colour
 * 'own'         artwork/LOGO.svg in this package
 *
 * A plain text takes the artwork as it is; a record changes it on the way.
 */
export type Artwork = string | Repainted

/**
 * A record keeps nothing of the shapes but their outlines: fills, opacity, fill rules and
 * gradients of the source are dropped. So a record with just a source has an effect too. Stepfun
 * takes the colour artwork and comes out in the text colour, while StepfunColor, a plain text with
 * the same source, keeps the fills.
 */
export interface Repainted {
  /**
   * Written like a plain entry. The artwork must be drawn with paths, since other shapes have no
   * outline to take over.
   */
  from: string
  /** The fill of every shape. Without it the logo follows the text colour. */
  paint?: string
  /** The gradient that `paint` names. */
  gradient?: string
  /** Applies the even-odd rule, which only some outlines need. */
  evenOdd?: true
  /** Joins all shapes into one. */
  joined?: true
}

/**
 * A key becomes a file name and an exported constant, and for 'own' also the name of the artwork
 * file. It must therefore be a valid identifier and occur once across all families: the components
 * share one folder, where a second one would overwrite the first.
 */
type Family = Record<string, Artwork>

/**
 * A logo and its Color variant are separate entries, and nothing derives one from the other. Qwen
 * and QwenColor share an outline, and the paint url(#qwen) must match the id in the gradient
 * beside it. The generator puts the instance's id before both, so the two have to stay equal.
 */
const providers: Family = {
  Anthropic: 'ai:anthropic',
  Azure: 'ai:azure',
  AzureColor: 'ai:azure-color',
  Baichuan: 'ai:baichuan',
  BaichuanColor: 'ai:baichuan-color',
  Bailian: 'ai:bailian',
  BailianColor: 'ai:bailian-color',
  Bedrock: 'ai:bedrock',
  BedrockColor: 'ai:bedrock-color',
  Cerebras: 'ai:cerebras',
  CerebrasColor: 'ai:cerebras-color',
  Claude: 'ai:claude',
  ClaudeColor: 'ai:claude-color',
  Cloudflare: 'own',
  Cohere: 'ai:cohere',
  CohereColor: 'ai:cohere-color',
  Deepgram: { from: 'brand:deepgram', paint: 'currentColor' },
  Deepseek: 'ai:deepseek',
  DeepseekColor: 'ai:deepseek-color',
  Doubao: 'ai:doubao',
  DoubaoColor: 'ai:doubao-color',
  Elevenlabs: 'own',
  Fireworks: 'ai:fireworks',
  FireworksColor: 'ai:fireworks-color',
  Gemini: 'ai:gemini',
  GeminiColor: 'ai:gemini-color',
  GithubCopilot: 'ai:githubcopilot',
  Google: 'ai:google',
  GoogleBrandColor: 'ai:google-brand-color',
  Groq: 'ai:groq',
  Huggingface: 'ai:huggingface',
  HuggingfaceColor: 'ai:huggingface-color',
  Hunyuan: 'ai:hunyuan',
  HunyuanColor: 'ai:hunyuan-color',
  Kimi: 'ai:kimi',
  KimiColor: 'ai:kimi-color',
  Lmstudio: 'ai:lmstudio',
  Meta: 'ai:meta',
  MetaColor: 'ai:meta-color',
  Microsoft: 'ai:microsoft',
  Minimax: 'ai:minimax',
  MinimaxColor: 'ai:minimax-color',
  Mistral: 'ai:mistral',
  MistralColor: 'ai:mistral-color',
  Modelark: 'own',
  ModelarkColor: 'own',
  Moonshot: 'ai:moonshot',
  Newapi: 'ai:newapi',
  NewapiColor: 'ai:newapi-color',
  Nvidia: 'ai:nvidia',
  NvidiaColor: 'ai:nvidia-color',
  Ollama: 'ai:ollama',
  Openai: 'ai:openai',
  OpencodeGo: 'own',
  Openrouter: 'brand:openrouter',
  Perplexity: 'ai:perplexity',
  PerplexityColor: 'ai:perplexity-color',
  Qwen: 'brand:qwen',
  QwenColor: {
    from: 'brand:qwen',
    paint: 'url(#qwen)',
    gradient:
      '<linearGradient id="qwen"><stop stop-color="#6336E7" stop-opacity=".84"/><stop offset="1" stop-color="#6F69F7" stop-opacity=".84"/></linearGradient>',
  },
  Siliconcloud: 'ai:siliconcloud',
  SiliconcloudColor: 'ai:siliconcloud-color',
  Spark: 'ai:spark',
  SparkColor: 'ai:spark-color',
  Stepfun: { from: 'ai:stepfun-color' },
  StepfunColor: 'ai:stepfun-color',
  Tavro: 'own',
  Together: 'own',
  TogetherColor: 'own',
  Vertexai: 'ai:vertexai',
  VertexaiColor: 'ai:vertexai-color',
  Volcengine: 'ai:volcengine',
  VolcengineColor: 'ai:volcengine-color',
  Yi: 'ai:yi',
  YiColor: 'ai:yi-color',
  Zhipu: 'ai:zhipu',
  ZhipuColor: 'ai:zhipu-color',
}

/**
 * Packaged artwork loses its fill rule when it is copied as it is, so Exa asks for even-odd in a
 * record. Without a paint it follows the text; ExaColor fills the same outline with one colour.
 */
const searchEngines: Family = {
  Bing: 'ai:bing',
  BingColor: 'ai:bing-color',
  Bocha: 'own',
  Brave: 'own',
  Duckduckgo: 'own',
  Exa: { from: 'ai:exa', evenOdd: true },
  ExaColor: { from: 'ai:exa', evenOdd: true, paint: '#1F40ED' },
  Jina: 'ai:jina',
  Searxng: { from: 'ai:searxng', joined: true },
  Serper: 'own',
  Sogou: 'own',
  Tavily: 'ai:tavily',
  TavilyColor: 'ai:tavily-color',
  Yandex: 'own',
}

/**
 * Most of these are drawn from this package: VisaColor, for instance, needs artwork/VisaColor.svg,
 * and generation fails without it.
 */
const paymentBrands: Family = {
  AirwallexColor: 'own',
  AmexColor: { from: 'brand:americanexpress', paint: '#016FD0' },
  ApplePay: 'brand:applepay',
  DinersColor: 'own',
  DiscoverColor: 'own',
  GooglePay: 'own',
  JcbColor: 'own',
  MastercardColor: 'own',
  StripeColor: 'own',
  UnionpayColor: 'own',
  VisaColor: 'own',
}

/**
 * A painted logo here has its colour fixed although its name lacks the Color ending: Discord stays
 * #5865F2 on any text colour.
 */
const channels: Family = {
  Dingtalk: 'own',
  Discord: { from: 'brand:discord', paint: '#5865F2' },
  Feishu: 'own',
  Line: 'own',
  // The brand's mark is white or black by ground, so it follows the text.
  Matrix: 'brand:matrix',
  Misskey: 'own',
  Qq: { from: 'brand:qq', paint: '#1EAEF5' },
  Slack: 'own',
  Telegram: { from: 'brand:telegram', paint: '#26A5E4' },
  Wechat: { from: 'brand:wechat', paint: '#07C160' },
  Wechatoa: 'own',
  Wecom: 'own',
}

/**
 * The gradient of CodexColor is in the drawing's own units, from y 0 to y 24, so all shapes share
 * one run of colour, with the middle stop at y 12. TavroColor also feeds app-icons.ts, which takes
 * the first two outlines in its file as the left and right part, so their order matters.
 */
const agentsAndSignIn: Family = {
  Acp: 'own',
  ClaudeCode: { from: 'ai:claudecode', evenOdd: true },
  ClaudeCodeColor: { from: 'ai:claudecode', evenOdd: true, paint: '#D97757' },
  Codex: 'ai:codex',
  CodexColor: {
    from: 'ai:codex',
    paint: 'url(#codex-gradient)',
    gradient:
      '<linearGradient id="codex-gradient" gradientUnits="userSpaceOnUse" x1="12" y1="0" x2="12" y2="24"><stop stop-color="#B1A7FF"/><stop offset=".5" stop-color="#7A9DFF"/><stop offset="1" stop-color="#3941FF"/></linearGradient>',
  },
  GoogleColor: 'ai:google-color',
  MicrosoftColor: 'ai:microsoft-color',
  TavroColor: 'own',
  X: 'brand:x',
  Xai: 'ai:xai',
}

/**
 * The generator walks this record in order, so it sets the order of the index, and the keys become
 * its headings. A family that is not listed here gets no components. The output folder is emptied
 * first, so a logo removed from a family also loses its file on the next run.
 */
export const families = {
  'Model providers': providers,
  'Search engines': searchEngines,
  'Payment brands': paymentBrands,
  'Messaging channels': channels,
  'Agents, sign-in and product': agentsAndSignIn,
}

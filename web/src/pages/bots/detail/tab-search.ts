import { matchesSearch } from '@/utils/matches-search'
import type { BotWorkspaceBackend } from '@/utils/workspace-runtime'
import type { BotTab, TabPlace } from './tabs'

type Topic = TabPlace & { title: string; keywords: string; containerOnly?: boolean }

/** The keywords of a topic are separated by commas, in all languages at once. */
const TOPICS: Topic[] = [
  { tab: 'general', title: 'bots.name', keywords: 'name,url,名称' },
  { tab: 'general', title: 'bots.timezone', keywords: 'timezone,schedule,时区,定时,タイムゾーン' },
  {
    tab: 'general',
    title: 'bots.settings.blocks.interaction',
    keywords: 'chat model,reasoning,model,llm,模型,换模型,更换模型,モデル',
  },
  { tab: 'general', title: 'bots.settings.blocks.context', keywords: 'browser,search,provider' },
  { tab: 'general', title: 'bots.settings.blocks.multimedia', keywords: 'image,tts,transcription' },
  { tab: 'general', title: 'bots.settings.dangerZone', keywords: 'delete,remove' },
  { tab: 'container', title: 'bots.container.dataTitle', keywords: 'docker,image,gpu,volume' },
  { tab: 'container', title: 'bots.container.metricsTitle', keywords: 'cpu,ram,storage' },
  {
    tab: 'apps',
    title: 'bots.tabs.apps',
    keywords:
      'codex,claude code,grok,node,python,uv,install,version,connector,oauth,dependency,zindra,' +
      '依赖,安装,版本,连接器,扩展包,依存,インストール,コネクター,パッケージ',
  },
  {
    tab: 'remote-runtime',
    title: 'bots.remoteRuntime.title',
    keywords: 'files,commands,computer,server,文件,命令,电脑,服务器,ファイル,コマンド',
  },
  { tab: 'memory', title: 'bots.memory.title', keywords: 'vector,database,pgvector,embed' },
  { tab: 'channels', title: 'bots.channels.configured', keywords: 'telegram,discord,wechat,slack' },
  { tab: 'access', title: 'bots.access.title', keywords: 'permissions,acl,rules,allow,deny' },
  {
    tab: 'advanced',
    section: 'tool-approval',
    title: 'bots.toolApproval.title',
    keywords: 'mcp,tools,review,bypass,approval',
  },
  {
    tab: 'advanced',
    section: 'desktop',
    title: 'bots.tabs.desktop',
    keywords: 'desktop,display,browser,桌面,デスクトップ',
    containerOnly: true,
  },
  {
    tab: 'advanced',
    section: 'hooks',
    title: 'bots.hooks.title',
    keywords: 'hooks,events,tool calls,approval,workspace',
    containerOnly: true,
  },
  { tab: 'agents', title: 'bots.tabs.agents', keywords: 'codex,claude code,grok,external agent,acp' },
  { tab: 'mcp', title: 'bots.tabs.mcp', keywords: 'servers,connect,custom mcp' },
  {
    tab: 'advanced',
    section: 'compaction',
    title: 'bots.tabs.compaction',
    keywords: 'compaction,compress,summarize,context window',
  },
]

/** The tabs that a text finds, each with the section of the first topic that it matches there. */
export function searchTabs(
  tabs: BotTab[],
  text: string,
  backend: BotWorkspaceBackend,
  t: (key: string) => string,
): (BotTab & { section?: string })[] {
  if (!text.trim()) return tabs
  const matches = (...texts: string[]) => matchesSearch(text, texts)
  const topics = TOPICS.filter((topic) => !topic.containerOnly || backend === 'container').filter((topic) =>
    matches(t(topic.title), ...topic.keywords.split(',')),
  )
  return tabs.flatMap((tab) => {
    const topic = topics.find((candidate) => candidate.tab === tab.value)
    return topic || matches(t(tab.label), tab.value) ? [{ ...tab, section: topic?.section }] : []
  })
}

/** The marketplace: made-up apps in two registries. Each has a current release and the one before it. */
import type { AppCategory, CatalogApp } from '@tavro/sdk'
import { sha256 } from '../../core/codes'
import { Failure } from '../../core/failure'
import { appIcon, type Shape } from './icons'

/**
 * Makes the listed fields mandatory, so that code working with releases can read them without
 * checking for undefined.
 */
export type Release = CatalogApp &
  Required<Pick<CatalogApp, 'revision' | 'version' | 'skills' | 'dependencies' | 'connectors'>>

/**
 * The ids must match the registry ids that release assigns, because apps are looked up by registry
 * and app id together.
 */
export const REGISTRIES = [
  { id: 'tavro', name: 'Tavro' },
  { id: 'commons', name: 'Commons' },
]

/**
 * Each id must also be a key of the listings, and the `data` and `media` ids decide which registry
 * an app lands in.
 */
export const CATEGORIES: AppCategory[] = [
  { id: 'work', name: 'Everyday work', names: { zh: '日常工作', ja: '日々の仕事' }, order: 1 },
  { id: 'development', name: 'Development', names: { zh: '开发', ja: '開発' }, order: 2 },
  { id: 'data', name: 'Data and research', names: { zh: '数据与研究', ja: 'データと調査' }, order: 3 },
  { id: 'media', name: 'Writing and media', names: { zh: '写作与媒体', ja: '文章とメディア' }, order: 4 },
  {
    id: 'agents',
    name: 'Coding agents',
    names: { zh: '编程智能体', ja: 'コーディングエージェント' },
    order: 5,
  },
]

/** Name, icon, description, skills, then what it needs: tools by id, connectors as "@type", optional ones as "@type?". */
type Listing = [name: string, shape: Shape, description: string, skills: string, needs?: string]

/**
 * Names and positions carry meaning. The app id is made from the name, and the required apps, the
 * translations and the seeded installations refer to it; the names under `agents` must also yield
 * the ids of their tools. The position within a category feeds the version and, for the `commons`
 * registry, the author, so an entry inserted in the middle shifts those of the entries after it.
 */
const LISTINGS: Record<string, Listing[]> = {
  work: [
    ['Inbox triage', 'mail', 'Sorts new mail and drafts the answers', 'Sort mail, Draft replies', '@postbox'],
    ['Meeting prep', 'calendar', 'A briefing before each meeting', 'Write a briefing', '@almanac @postbox'],
    ['Issue keeper', 'check', 'Files, links and closes issues', 'File an issue, Find duplicates', '@tracker'],
    [
      'Support desk',
      'bubble',
      'Turns mail from customers into issues, and tells them when it is fixed',
      'Read a complaint, Report back',
      'node @postbox @tracker',
    ],
    ['Sheets', 'grid', 'Reads and writes spreadsheets', 'Read a workbook, Write formulas', 'python'],
    [
      'Standup notes',
      'page',
      "Collects yesterday's work into three lines for each person",
      'Write the standup',
      '@tracker?',
    ],
    ['Room finder', 'calendar', 'Finds a time and a room that suit everyone', 'Propose a time', '@almanac'],
    [
      'Expense check',
      'shield',
      'Compares receipts with the travel policy',
      'Read receipts, Flag exceptions',
      'ocr',
    ],
    ['Welcome guide', 'page', "Answers a new colleague's first hundred questions", 'Plan the first week'],
    ['Trip planner', 'calendar', 'Builds an itinerary around your meetings', 'Plan a trip', '@almanac?'],
  ],
  development: [
    [
      'Release notes',
      'page',
      'Writes the changelog from what was merged',
      'Summarize changes',
      'node @tracker?',
    ],
    [
      'Flake hunter',
      'lens',
      'Reruns unsteady tests until the cause shows',
      'Reproduce a failure, Bisect',
      'node',
    ],
    [
      'Page checker',
      'check',
      'Opens your site in a real browser and reports what broke',
      'Walk a page, Compare screenshots',
      'browser-driver',
    ],
    ['Schema review', 'grid', 'Reads a migration for locks and lost data', 'Review a migration', 'sql-shell'],
    ['Log reader', 'wave', 'Finds the first error in a million lines', 'Trace a request'],
    ['Licence audit', 'shield', 'Lists what your packages allow and forbid', 'Audit packages', 'node python'],
    ['Phone builds', 'code', 'Builds and signs apps for phones', 'Build a release', 'phone-sdk'],
  ],
  data: [
    [
      'Notebook',
      'chart',
      'Explores a data set and shows its work',
      'Explore data, Fit a model',
      'notebook-kernel',
    ],
    ['Chart maker', 'chart', 'Picks the right chart and labels it well', 'Draw a chart', 'python'],
    [
      'Query helper',
      'grid',
      'Answers questions about a database in plain words',
      'Write a query',
      'sql-shell',
    ],
    ['Paper digest', 'lens', 'The claim, the method and the catch of a paper', 'Digest a paper', 'ocr'],
    ['Survey coder', 'bubble', 'Groups open answers into themes', 'Code answers', 'python'],
    [
      'Price watch',
      'wave',
      'Notices when a page changes its numbers',
      'Watch a page',
      'browser-driver @postbox?',
    ],
  ],
  media: [
    ['Clip cutter', 'play', 'Trims, joins and subtitles video', 'Cut a clip, Add subtitles', 'ffmpeg'],
    ['Podcast polish', 'wave', 'Evens out voices and removes the pauses', 'Clean a recording', 'ffmpeg'],
    ['Slide deck', 'picture', 'Turns an outline into slides', 'Outline a talk, Build slides', 'node'],
    ['Proofreader', 'check', 'Keeps your voice and fixes the rest', 'Proofread, Follow the style guide'],
    ['Glossary', 'bubble', "Translates with your team's own terms", 'Translate, Collect terms'],
    ['Picture resizer', 'picture', 'Every size and format from one original', 'Resize pictures', 'python'],
  ],
  agents: [
    ['Codex', 'prompt', 'The command-line tool that a Codex agent runs on', '', 'codex'],
    ['Claude Code', 'prompt', 'The command-line tool that a Claude Code agent runs on', '', 'claude-code'],
    ['Grok Build', 'prompt', 'The command-line tool that a Grok Build agent runs on', '', 'grok-build'],
  ],
}

/**
 * Handed out in turn by position within a category, and used for `commons` apps alone.
 */
const AUTHORS = ['Quill & Byte', 'Harbour Labs', 'Ines Okafor', 'Small Hours']

/**
 * Keyed by app id. An app without an entry simply has no translations.
 */
const TRANSLATIONS: Record<string, CatalogApp['translations']> = {
  'inbox-triage': {
    zh: { name: '收件箱整理', description: '整理新邮件并起草回复' },
    ja: { name: '受信トレイ整理', description: '新着メールを仕分けて返信を下書きします' },
  },
  'meeting-prep': {
    zh: { name: '会议准备', description: '每次会议前的简报' },
    ja: { name: '会議の準備', description: '会議の前に要点をまとめます' },
  },
}

/**
 * Replaces spaces only; other punctuation would stay in the id. Skill ids are made the same way.
 */
const slug = (name: string) => name.toLowerCase().replaceAll(' ', '-')

function release(
  category: AppCategory,
  [name, shape, description, skills, needs = '']: Listing,
  index: number,
  age: number,
): Release {
  const id = slug(name)
  // This one choice also settles the author, the links and the licence.
  const isCommons = category.id === 'data' || category.id === 'media'
  // The minor number comes from the length of the name, less the age. Inbox triage has 12
  // characters and index 0, which gives 1.6.0 now and 1.5.0 for the release before. The smallest
  // current minor number is 1, so an age of 1 still yields 0, but an age of 2 could go below zero.
  const version = `${1 + (index % 3)}.${(name.length % 7) + 1 - age}.0`
  // Drawn from id and shape without the version, so both releases of an app show the same tile,
  // and its skills reuse it.
  const icon = appIcon(id, shape)
  // Splitting an empty string yields one empty entry, which the filter removes; otherwise an app
  // without needs would depend on a tool with an empty id.
  const needed = needs.split(' ').filter(Boolean)
  return {
    registry_id: isCommons ? 'commons' : 'tavro',
    app_id: id,
    name,
    description,
    translations: TRANSLATIONS[id],
    version,
    revision: sha256(`${id} ${version}`).slice(0, 40),
    icon,
    author: { name: isCommons ? AUTHORS[index % AUTHORS.length] : 'Tavro' },
    homepage: isCommons ? `https://apps.example/${id}` : undefined,
    repository: isCommons ? `https://code.example/commons/${id}` : undefined,
    license: isCommons ? 'MIT' : 'Apache-2.0',
    category: category.id,
    category_name: category.name,
    tags: [category.id, ...needed.map((need) => need.replace(/[@?]/g, ''))],
    skills: skills
      .split(', ')
      .filter(Boolean)
      .map((skill) => ({
        skill_id: slug(skill),
        name: skill,
        description: `Used when you ask the bot to ${skill.toLowerCase()}`,
        icon,
      })),
    dependencies: needed.filter((need) => !need.startsWith('@')),
    connectors: needed
      .filter((need) => need.startsWith('@'))
      .map((need) => ({ type: need.replace(/[@?]/g, ''), required: !need.endsWith('?') })),
  }
}

/**
 * A category without listings would throw here, while the module loads.
 */
const releasesOfAge = (age: number) =>
  CATEGORIES.flatMap((category) =>
    LISTINGS[category.id]!.map((listing, index) => release(category, listing, index, age)),
  )

/**
 * Both lists hold the same apps in the same order and differ in version and revision alone.
 */
export const CURRENT_RELEASES = releasesOfAge(0)
export const EARLIER_RELEASES = releasesOfAge(1)

/** The current release, unless `revision` names another. */
export function releaseOf(registryId: string, appId: string, revision?: string): Release {
  // Current releases are searched first, so a call without a revision gets the current one
  // although the earlier one would match as well. An empty revision acts like a missing one.
  const found = [...CURRENT_RELEASES, ...EARLIER_RELEASES].find(
    (app) =>
      app.registry_id === registryId && app.app_id === appId && (!revision || app.revision === revision),
  )
  // Also reached when the app exists but in another registry or at an unknown revision.
  if (!found) throw new Failure(404, 'registry.app_not_found')
  return found
}

/** The apps that are installed along with an app, keyed by its id. They consist of skills alone. */
const REQUIRED_APPS: Record<string, string[]> = {
  'slide-deck': ['proofreader', 'glossary'],
  'welcome-guide': ['glossary'],
}

/**
 * Returns current releases in marketplace order, not in the order of the table. An app without an
 * entry requires nothing and gets an empty list.
 */
export const requiredAppsOf = (appId: string) =>
  CURRENT_RELEASES.filter(({ app_id }) => REQUIRED_APPS[appId]?.includes(app_id))

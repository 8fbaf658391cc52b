import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import type { ToolCallBlock } from '@/store/chat/types'
import { asRecord } from '@/utils/records'
import type { ProcessBlock } from '../messages/message-render-nodes'
import {
  isGuiTool,
  isToolLoadingStep,
  SUMMARY_BUCKET_ORDER,
  SUMMARY_FRAGMENT_ORDER,
  type ToolBucket,
  toolBucket,
  toolFragmentKind,
} from './tool-classes'
import { approvalLabel, wasRefused } from './tool-call-marks'
import { getToolDisplay, getToolTitle } from './tool-display'
import { sumLineCounts } from './tool-file-changes'
import { type ConnectorIdentity, useConnectorLogos } from './useConnectorLogos'

const nameOf = ({ toolName = '' }: ToolCallBlock) => toolName

/** The words and numbers in which a run of tool calls is summed up. */
export function useToolGroupSummary(items: () => readonly ProcessBlock[], isActive: () => boolean) {
  const { t } = useI18n()
  const lookup = useConnectorLogos()

  /** The same list until a call changes: a thought that grows changes nothing of this. */
  const tools = computed<ToolCallBlock[]>((known) => {
    const next = items().filter((item) => item.type === 'tool')
    return known?.length === next.length && next.every((tool, index) => tool === known[index]) ? known : next
  })
  const allowed = computed(() => tools.value.filter((tool) => !wasRefused(tool)))
  /** Leaves out calls that only prepare the work, unless there are no others. */
  const worked = computed(() => {
    const work = allowed.value.filter((tool) => !isToolLoadingStep(nameOf(tool)))
    return work.length > 0 ? work : allowed.value
  })
  const phase = computed(() => phaseOf(worked.value.map(nameOf)))

  const verb = computed(() =>
    tools.value.length > 1 && phase.value
      ? t(`chat.process.phase.${phase.value}.${isActive() ? 'ing' : 'done'}`)
      : '',
  )
  const thought = () => t(isActive() ? 'chat.thinkingInProgress' : 'chat.process.thought')

  const details = computed(() => {
    if (tools.value.length === 0) return thought()
    const steps = () => t('chat.process.steps', { count: tools.value.length })
    if (phase.value === 'gui') {
      const [host, ...others] = new Set(tools.value.map(navigateHost).filter(Boolean))
      return others.length > 0
        ? t('chat.process.frag.sites', { count: others.length + 1 })
        : (host ?? steps())
    }
    const kinds = worked.value.map((tool) => toolFragmentKind(nameOf(tool)))
    const fragments = SUMMARY_FRAGMENT_ORDER.flatMap((kind) => {
      const count = kinds.filter((each) => each === kind).length
      return count > 0 ? [t(`chat.process.frag.${kind}`, { count }, count)] : []
    })
    return fragments.join(t('chat.process.fragmentSeparator')) || steps()
  })

  return {
    verb,
    details,
    /** Stands alone where there is no verb. */
    header: computed(() => (tools.value[0] ? getToolTitle(tools.value[0], t).label : thought())),
    /** Says that the call in the header was never made. */
    refusal: computed(() =>
      tools.value[0] && wasRefused(tools.value[0]) ? approvalLabel(tools.value[0], t) : '',
    ),
    isRunning: computed(() => tools.value.some(({ running }) => running)),
    totals: computed(() =>
      sumLineCounts(
        allowed.value.map(getToolDisplay).map(({ diffAdd, diffRemove }) => ({
          add: diffAdd,
          remove: diffRemove,
        })),
      ),
    ),
    connectors: computed(() => {
      const found = new Map<string, ConnectorIdentity>()
      for (const tool of tools.value) {
        const connector = lookup.value(nameOf(tool))
        if (connector && !found.has(connector.alias)) found.set(connector.alias, connector)
      }
      return [...found.values()]
    }),
  }
}

/** The most frequent kind of work, the earlier one of two; "other" only if it is more frequent than any. */
function phaseOf(names: readonly string[]): ToolBucket | 'gui' | undefined {
  if (names.length === 0) return undefined
  if (names.every(isGuiTool)) return 'gui'
  const buckets = names.map(toolBucket)
  const countOf = (bucket: ToolBucket) => buckets.filter((each) => each === bucket).length
  const most = Math.max(...SUMMARY_BUCKET_ORDER.map(countOf))
  if (countOf('other') > most) return 'other'
  return SUMMARY_BUCKET_ORDER.find((bucket) => countOf(bucket) === most)
}

/** The site that a browser was sent to. */
function navigateHost({ toolName, input }: ToolCallBlock): string {
  const { action, url } = asRecord(input)
  if (toolName !== 'browser_action' || action !== 'navigate' || typeof url !== 'string') return ''
  const host = URL.parse(url)?.hostname ?? url.replace(/^[a-z]+:\/\//i, '').split('/', 1)[0] ?? ''
  return host.replace(/^www\./, '')
}

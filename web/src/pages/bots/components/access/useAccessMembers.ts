import {
  deleteBotsByBotIdChannelManagersByChannelIdentityId,
  postBotsByBotIdChannelManagers,
} from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed, shallowReactive } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { isRuleEnabled, switchedRule } from './access-rules'
import { type AccessMemberRow, buildMemberRows, newRuleFor, type Subject } from './member-rows'
import type { AccessCandidates } from './useAccessCandidates'
import type { ChannelAccess } from './useChannelAccess'

interface RowChange {
  /** What the row shows until the lists have been read again. */
  shown?: Partial<Pick<AccessMemberRow, 'chat' | 'manage'>>
  added?: Subject
  /** Like `failed`, a text's key below `bots.access.members`. */
  done?: string
  failed: string
}

export function useAccessMembers(botId: string, access: ChannelAccess, candidates: AccessCandidates) {
  const { t } = useI18n()
  /** The changes under way by row key, each with the kind of list that it was made in. */
  const changes = shallowReactive(new Map<string, RowChange & { isBlacklist: boolean }>())
  const changeShownFor = (key: string) => {
    const running = changes.get(key)
    return running?.isBlacklist === access.isBlacklist ? running : undefined
  }

  const members = computed(() =>
    buildMemberRows({
      listEffect: access.listEffect,
      rules: access.rules,
      managers: access.managers,
      adding: [...changes.keys()].flatMap((key) => changeShownFor(key)?.added ?? []),
      candidates: [...candidates.people, ...candidates.groups],
    }).map((row) => ({ ...row, ...changeShownFor(row.key)?.shown })),
  )

  /** The lists are read again after a failure too: some of several writes may have gone through. */
  async function changeRow(key: string, change: RowChange, write: () => Promise<unknown>) {
    if (changes.has(key)) return
    changes.set(key, { ...change, isBlacklist: access.isBlacklist })
    try {
      await write()
      await access.reload()
      if (change.done) toast.success(t(`bots.access.members.${change.done}`))
    } catch (error) {
      toastApiError(error, t(`bots.access.members.${change.failed}`))
      void access.reload()
    }
    changes.delete(key)
  }

  const clearOverride = ({ key }: Subject) =>
    deleteBotsByBotIdChannelManagersByChannelIdentityId({
      path: { bot_id: botId, channel_identity_id: key },
      throwOnError: true,
    })

  function confirmAddMember(added: Subject) {
    const texts = access.isBlacklist
      ? { done: 'blocked', failed: 'blockFailed' }
      : { done: 'added', failed: 'addFailed' }
    return changeRow(added.key, { added, ...texts }, () =>
      access.createRule(newRuleFor(added, access.listEffect)),
    )
  }

  /** Never deletes a rule: a member whose rule is switched off stays in the list. */
  const toggleChat = (row: AccessMemberRow, chat: boolean) =>
    changeRow(row.key, { shown: { chat }, failed: 'updateFailed' }, async () => {
      const isListed = chat !== access.isBlacklist
      if (isListed && row.rules.length === 0) await access.createRule(newRuleFor(row, access.listEffect))
      for (const rule of row.rules) {
        if (isRuleEnabled(rule) !== isListed) await access.replaceRule(rule, switchedRule(rule, isListed))
      }
    })

  const toggleManage = ({ key }: AccessMemberRow, granted: boolean) =>
    changeRow(key, { shown: { manage: granted }, failed: 'updateFailed' }, () =>
      postBotsByBotIdChannelManagers({
        path: { bot_id: botId },
        body: { channel_identity_id: key, granted },
        throwOnError: true,
      }),
    )

  const recoverInherit = (row: AccessMemberRow) =>
    changeRow(row.key, { done: 'updated', failed: 'updateFailed' }, () => clearOverride(row))

  const removeMember = (row: AccessMemberRow) =>
    changeRow(row.key, { done: 'removed', failed: 'removeFailed' }, async () => {
      for (const rule of row.rules) await access.deleteRule(rule)
      if (row.manager?.has_override || (row.manage && !row.manager?.inherited)) await clearOverride(row)
    })

  const isBusy = ({ key }: Subject) => changes.has(key)
  return { members, isBusy, confirmAddMember, toggleChat, toggleManage, recoverInherit, removeMember }
}

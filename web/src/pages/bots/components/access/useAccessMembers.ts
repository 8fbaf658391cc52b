import {
  deleteBotsByBotIdChannelManagersByChannelIdentityId,
  postBotsByBotIdChannelManagers,
} from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed, shallowReactive } from 'vue'
import { useI18n } from 'vue-i18n'
import { useAutosavedChoices } from '@/composables/use-autosave-queue'
import { toastApiError } from '@/lib/api-error-toast'
import { createTurns } from '@/utils/in-turn'
import { isRuleEnabled, switchedRule } from './access-rules'
import { type AccessMemberRow, buildMemberRows, newRuleFor, type Subject } from './member-rows'
import type { AccessCandidates } from './useAccessCandidates'
import type { ChannelAccess } from './useChannelAccess'

interface RowChange {
  added?: Subject
  /** Like `failed`, a text's key below `bots.access.members`. */
  done: string
  failed: string
}

export function useAccessMembers(botId: string, access: ChannelAccess, candidates: AccessCandidates) {
  const { t } = useI18n()
  /** The members who are being added, removed or reset, each with the kind of list in which that began. */
  const changes = shallowReactive(new Map<string, RowChange & { isBlacklist: boolean }>())
  const inTurn = createTurns()

  const rows = computed(() =>
    buildMemberRows({
      listEffect: access.listEffect,
      rules: access.rules,
      managers: access.managers,
      adding: [...changes.values()].flatMap(({ added, isBlacklist }) =>
        added && isBlacklist === access.isBlacklist ? added : [],
      ),
      candidates: [...candidates.people, ...candidates.groups],
    }),
  )
  const rowOf = (key: string) => rows.value.find((row) => row.key === key)

  /** Each change begins with the lists that the one before has left. After a failure, too: some writes may have worked. */
  const change = (write: () => Promise<unknown>) => inTurn(() => write().finally(access.reload))
  const onError = (error: unknown) => toastApiError(error, t('bots.access.members.updateFailed'))

  /** By kind of list, too: in the other one, the same rules mean the opposite. */
  const chatId = ({ key }: Subject) => `${access.listEffect} ${key}`
  const chat = useAutosavedChoices({
    stored: () => Object.fromEntries(rows.value.map((row) => [chatId(row), row.chat])),
    save: (id, isAllowed) => change(() => saveChat(id.slice(id.indexOf(' ') + 1), isAllowed)),
    onError,
  })
  const manage = useAutosavedChoices({
    stored: () => Object.fromEntries(rows.value.map((row) => [row.key, row.manage])),
    save: (channel_identity_id, granted) =>
      change(() =>
        postBotsByBotIdChannelManagers({
          path: { bot_id: botId },
          body: { channel_identity_id, granted },
          throwOnError: true,
        }),
      ),
    onError,
  })
  const members = computed(() =>
    rows.value.map((row) => ({
      ...row,
      chat: chat[chatId(row)] ?? row.chat,
      manage: manage[row.key] ?? row.manage,
    })),
  )

  /** Never deletes a rule: a member whose rule is switched off stays in the list. */
  async function saveChat(key: string, isAllowed: boolean) {
    const row = rowOf(key)
    if (!row) return
    const isListed = isAllowed !== access.isBlacklist
    if (isListed && row.rules.length === 0) await access.createRule(newRuleFor(row, access.listEffect))
    for (const rule of row.rules) {
      if (isRuleEnabled(rule) !== isListed) await access.replaceRule(rule, switchedRule(rule, isListed))
    }
  }

  async function changeRow(key: string, texts: RowChange, write: () => Promise<unknown>) {
    if (changes.has(key)) return
    changes.set(key, { ...texts, isBlacklist: access.isBlacklist })
    try {
      await change(write)
      toast.success(t(`bots.access.members.${texts.done}`))
    } catch (error) {
      toastApiError(error, t(`bots.access.members.${texts.failed}`))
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

  const toggleChat = (row: AccessMemberRow, isAllowed: boolean) => (chat[chatId(row)] = isAllowed)
  const toggleManage = ({ key }: AccessMemberRow, granted: boolean) => (manage[key] = granted)

  const recoverInherit = (row: AccessMemberRow) =>
    changeRow(row.key, { done: 'updated', failed: 'updateFailed' }, () => clearOverride(row))

  const removeMember = ({ key }: AccessMemberRow) =>
    changeRow(key, { done: 'removed', failed: 'removeFailed' }, async () => {
      const row = rowOf(key)
      if (!row) return
      for (const rule of row.rules) await access.deleteRule(rule)
      if (row.manager?.has_override || (row.manage && !row.manager?.inherited)) await clearOverride(row)
    })

  const isBusy = ({ key }: Subject) => changes.has(key)
  return { members, isBusy, confirmAddMember, toggleChat, toggleManage, recoverInherit, removeMember }
}

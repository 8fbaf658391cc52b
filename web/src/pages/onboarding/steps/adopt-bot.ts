/** An owner who has a bot already, from another window or an earlier try, goes on with that one. */
import { getBots, getBotsByBotIdSettings } from '@tavro/sdk'
import { apiErrorStatus } from '@/lib/api-error'
import { writeOnboardingBotResult } from '@/lib/onboarding-session'
import { useBotCreateProgressStore } from '@/store/bot-create-progress'
import { useUserStore } from '@/store/user'

/** "followed": the creation store has taken a bot up. "adopted": the wizard has its result. */
export async function adoptExistingBot(): Promise<'followed' | 'adopted' | 'none'> {
  const user = useUserStore()
  const creation = useBotCreateProgressStore()
  await user.loadPlatformProfile()
  // If the list can't be read, the form stays.
  const answer = await getBots({ throwOnError: true }).catch(() => undefined)
  const own = (answer?.data.items ?? []).filter(
    ({ id, owner_user_id, status }) => id && owner_user_id === user.userInfo.id && status !== 'deleting',
  )
  const bot =
    own.find(({ status }) => status === 'ready') ?? own.find(({ status }) => status === 'creating') ?? own[0]
  if (!bot) return 'none'

  const returned = creation.returnedRequest(true)
  if (returned?.isOutcomeOpen) {
    // The request that seemed lost did arrive. Repeating it also applies the settings that came with it.
    void creation.start(returned.payload, returned.options)
    return 'followed'
  }
  if (bot.status !== 'ready') {
    void creation.restore(
      {
        botId: bot.id,
        botName: bot.name ?? '',
        displayName: bot.display_name ?? '',
        avatarUrl: bot.avatar_url,
        setupError: null,
      },
      true,
    )
    return 'followed'
  }

  let modelConfigured = false
  try {
    const { data } = await getBotsByBotIdSettings({ path: { bot_id: bot.id }, throwOnError: true })
    modelConfigured = !!(data.chat_model_id || data.default_bot_agent_id)
  } catch (error) {
    if (apiErrorStatus(error) === 404) return 'none'
  }
  writeOnboardingBotResult({ botId: bot.id, modelConfigured })
  // The last step saves the mark again, and reports a failure.
  await user.markOnboardingCompleted().catch(() => {})
  return 'adopted'
}

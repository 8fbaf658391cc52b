import { getBots, getBotsByIdChannelByPlatform, getChannels } from '@tavro/sdk'

/** The answers for a platform that isn't set up, or that the user may not see. */
const NO_CHANNEL_STATUSES = [403, 404]

/** Whether some bot listens on a messaging platform, and so could take a link code. */
export async function hasLinkableBot(signal?: AbortSignal): Promise<boolean> {
  const [bots, kinds] = await Promise.all([
    getBots({ signal, throwOnError: true }),
    getChannels({ signal, throwOnError: true }),
  ])
  const platforms = kinds.data.flatMap(({ type, configless }) => (type && !configless ? [type] : []))
  let failure: unknown

  for (const { id } of bots.data.items ?? []) {
    if (!id.trim()) continue
    const answers = await Promise.all(
      platforms.map((platform) => getBotsByIdChannelByPlatform({ path: { id, platform }, signal })),
    )
    if (answers.some(({ data }) => data && !data.disabled)) return true
    failure ??= answers.find(
      ({ error, response }) => error && !NO_CHANNEL_STATUSES.includes(response?.status ?? 0),
    )?.error
  }
  // The platform whose read failed might have been the one.
  if (failure) throw failure
  return false
}

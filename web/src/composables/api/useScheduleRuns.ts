/*
 * Reads one page of a schedule's runs; passing the returned `nextCursor` back as `cursor` gives
 * the next older page.
 */
import { getBotsByBotIdScheduleByIdSessions, type ScheduleRun } from '@tavro/sdk'

export interface ScheduleRunPage {
  /** Newest first. */
  items: ScheduleRun[]
  /** Absent on the oldest page. */
  nextCursor?: string
}

export async function fetchScheduleRunSessions(
  botId: string,
  scheduleId: string,
  { limit, cursor }: { limit?: number; cursor?: string } = {},
): Promise<ScheduleRunPage> {
  const { data } = await getBotsByBotIdScheduleByIdSessions({
    path: { bot_id: botId, id: scheduleId },
    query: { limit, cursor: cursor || undefined },
    throwOnError: true,
  })
  // A blank cursor counts as none, so a caller can stop paging once `nextCursor` is undefined.
  return { items: data.items ?? [], nextCursor: data.next_cursor?.trim() || undefined }
}

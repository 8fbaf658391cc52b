import type { AcpRuntimeStatus } from '@tavro/sdk'
import { trimmedText } from './records'

/** Whether a status is that of the expected agent, and of the expected folder when one is named. */
export function acpRuntimeMatchesConfiguration(
  status: AcpRuntimeStatus | null | undefined,
  agentId: string,
  projectPath: string,
): status is AcpRuntimeStatus {
  const agent = agentId.trim()
  const path = projectPath.trim()
  if (!status || !agent || trimmedText(status.agent_id) !== agent) return false
  return !path || trimmedText(status.project_path) === path
}

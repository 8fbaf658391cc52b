import type { ToolCallBlock } from '@/store/chat/types'
import { asRecord, asText, trimmedText } from '@/utils/records'
import { flaggedErrorText, indentedJson, structuredOrRaw, textParts } from './tool-result-fields'
import { execLeftRunning } from './tool-values'

/** Everything that is known of a command: what it printed, how it ended, and whether it goes on. */
export function execOutput({ input, result, done, progress = [], backgroundTask: task }: ToolCallBlock) {
  const fields = structuredOrRaw(result)
  const code = fields.exit_code ?? fields.exitCode
  const stdout = typeof fields.stdout === 'string' ? fields.stdout : asText(fields.output)
  const stderr = asText(fields.stderr)
  const error = flaggedErrorText(result)
  const content = asRecord(result).content
  const plain = asText(result) || asText(content) || textParts(Array.isArray(result) ? result : content)
  const progressText = progress
    .map((item) => (typeof item === 'string' ? item : indentedJson(item)))
    .filter(Boolean)
    .join('\n')

  return {
    command: asText(asRecord(input).command),
    /** Only of a command that is over and failed. */
    exitCode: done && typeof code === 'number' && code !== 0 ? code : undefined,
    leftRunning: execLeftRunning(fields),
    taskFacts: task?.taskId ? [task.taskId, task.status, task.duration, task.outputFile].filter(Boolean) : [],
    // The same output may be reported several ways: as progress, by its task, and in the result.
    printed: [
      ...new Set([progressText, task?.outputTail || task?.chunk || '', stdout].map((text) => text.trimEnd())),
    ].filter(Boolean),
    failures: [stderr, error].filter(Boolean),
    hasError: error !== '',
    fallback: stdout || stderr || error ? '' : plain,
    isWaiting: ['running', 'stalled'].includes(trimmedText(task?.status).toLowerCase()),
  }
}

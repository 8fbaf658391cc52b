import { isHtmlFile, isMarkdownFile } from '@/utils/workspace-files'
import { workbenchFileBaseName } from './titles'
import type { WorkbenchTab } from './types'

/** The path of a file tab whose file can also be shown rendered. */
export function previewablePath(tab: WorkbenchTab | undefined): string | undefined {
  if (tab?.target.kind !== 'file') return undefined
  const name = workbenchFileBaseName(tab.target.filePath)
  return isMarkdownFile(name) || isHtmlFile(name) ? tab.target.filePath : undefined
}

import type { AppInstallation, WorkspaceDependency } from '@tavro/sdk'
import { useI18n } from 'vue-i18n'
import { sdkApiUrl } from '@/lib/api-client'
import { dependencyText } from '@/utils/workspace-dependency'

const ICON_PATH = /^\/workspace-dependencies\/icons\/[0-9a-f]{64}$/

/** The address of a tool's icon. Empty for any address but those of icons that the server has verified. */
export function dependencyIconUrl(item: WorkspaceDependency | undefined): string {
  const url = item?.icon_url ?? ''
  return ICON_PATH.test(url) ? sdkApiUrl({ url }) : ''
}

/** An app that was only found in the workspace has no artwork, and borrows its tool's. */
export function appDependencyIconUrl({ icon, app_id, dependencies }: AppInstallation): string {
  if (icon) return ''
  const reference = dependencies?.find(({ id }) => id === app_id) ?? dependencies?.[0]
  return dependencyIconUrl(reference?.dependency)
}

export function useWorkspaceDependencyText() {
  const { locale } = useI18n()
  return {
    dependencyName: (item: WorkspaceDependency) => dependencyText(item, 'name', locale.value),
    dependencyDescription: (item: WorkspaceDependency) => dependencyText(item, 'description', locale.value),
    dependencyIconUrl,
    appDependencyIconUrl,
  }
}

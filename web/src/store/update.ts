/** Compares the server's version with the project's latest published release. */
import { toast } from '@tavro/ui'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { LATEST_RELEASE_API_URL, LATEST_RELEASE_URL } from '@/constants/project'
import { renderI18nMessage } from '@/i18n/catalogs'
import { sendRequest } from '@/lib/api-error-request'
import { safeHttpUrl } from '@/lib/external-url'
import { asRecord, asText } from '@/utils/records'
import { isSemverVersion, normalizeVersion } from '@/utils/version'
import { useCapabilitiesStore } from './capabilities'

export const useUpdateStore = defineStore('update', () => {
  const capabilities = useCapabilitiesStore()
  const checking = ref(false)
  const checked = ref(false)
  const hasUpdate = ref(false)
  const latestVersion = ref('')
  const releaseBody = ref('')
  const releaseUrl = ref(LATEST_RELEASE_URL)

  async function check(): Promise<boolean> {
    // A call during a running check does not wait for it: it gets the result known so far, which
    // is false during the first check.
    if (checking.value) return hasUpdate.value
    checking.value = true
    try {
      // The server's version has to be there before it is compared below.
      await capabilities.load()
      const response = await sendRequest(fetch, LATEST_RELEASE_API_URL, { credentials: 'omit' })
      if (!response.ok) throw new Error(`HTTP ${response.status}`)
      const release = asRecord(await response.json())
      const versions = [asText(release.tag_name), capabilities.serverVersion]
      // Equality is tested on the normalized versions, validity on the texts as they came.
      const [latest = '', current] = versions.map(normalizeVersion)
      latestVersion.value = latest
      releaseBody.value = asText(release.body)
      // Without an acceptable link in the answer, the general release link is used.
      releaseUrl.value = safeHttpUrl(asText(release.html_url)) ?? LATEST_RELEASE_URL
      // Versions are only compared for equality, so a server ahead of the release counts as outdated too.
      hasUpdate.value = versions.every(isSemverVersion) && latest !== current
      // Reached only when every step succeeded; a failed check leaves the earlier results in
      // place.
      checked.value = true
      return hasUpdate.value
    } finally {
      // Also runs after a failure, as otherwise no later check could start.
      checking.value = false
    }
  }

  // Logs a failure instead of passing it on, whereas `check` itself rejects.
  async function checkAtStartup() {
    try {
      if (await check())
        toast.success(renderI18nMessage('about.newVersionAvailable', { version: latestVersion.value }))
    } catch (error) {
      console.warn('[update] the release check failed', error)
    }
  }

  return { checking, checked, hasUpdate, latestVersion, releaseBody, releaseUrl, check, checkAtStartup }
})

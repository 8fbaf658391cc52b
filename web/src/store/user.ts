import { putUsersMe } from '@tavro/sdk'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { sdkApiUrl, sdkRawFetch } from '@/lib/api-client'
import { forgetOnboarding } from '@/lib/onboarding-session'
import { fetchPlatformUser, type PlatformUser, recordOrEmpty } from '@/lib/platform-user'

export type UserInfo = {
  id: string
  username: string
  role: string
  displayName: string
  avatarUrl: string
  timezone: string
}

const nobody = (): UserInfo => ({
  id: '',
  username: '',
  role: '',
  displayName: '',
  avatarUrl: '',
  timezone: 'UTC',
})

export const useUserStore = defineStore(
  'user',
  () => {
    const userInfo = ref(nobody())
    const onboardingCompleted = ref(false)
    const chatExamplesSidebarEntryHidden = ref(false)
    const workspaceCreationAllowed = ref(true)

    // Answers to requests of an earlier person or team are recognised by their generation and dropped.
    let recordRead = false
    let pendingRecord: Promise<boolean> | undefined
    let recordGeneration = 0
    let profileLoaded = false
    let pendingProfile: Promise<void> | undefined
    let profileGeneration = 0
    let examplesSave = 0

    /** Reads the person's record in the current team, once; false when it can't be read. */
    function fetchMe(): Promise<boolean> {
      if (recordRead) return Promise.resolve(true)
      if (pendingRecord) return pendingRecord
      const generation = recordGeneration
      const read = readRecord(generation).finally(() => {
        if (generation === recordGeneration) pendingRecord = undefined
      })
      pendingRecord = read
      return read
    }

    async function readRecord(generation: number): Promise<boolean> {
      try {
        // Past the API client: an expired session here must not send anybody to the sign-in page.
        const response = await sdkRawFetch()(sdkApiUrl({ url: '/users/me' }), { credentials: 'include' })
        if (!response.ok) return false
        const metadata = recordOrEmpty(recordOrEmpty(await response.json()).metadata)
        if (generation !== recordGeneration) return false
        onboardingCompleted.value = metadata.onboarding_completed === true
        chatExamplesSidebarEntryHidden.value = metadata.chat_examples_sidebar_entry_hidden === true
        recordRead = true
        return true
      } catch (error) {
        console.error('Failed to fetch current user:', error)
        return false
      }
    }

    function loadPlatformProfile(): Promise<void> {
      if (profileLoaded) return Promise.resolve()
      if (pendingProfile) return pendingProfile
      const generation = profileGeneration
      const load = readProfile(generation).finally(() => {
        if (generation === profileGeneration) pendingProfile = undefined
      })
      pendingProfile = load
      return load
    }

    async function readProfile(generation: number) {
      try {
        const user = await fetchPlatformUser()
        if (generation === profileGeneration) acceptPlatformUser(user)
      } catch (error) {
        console.error('Failed to fetch platform profile:', error)
      }
    }

    function acceptPlatformUser(user: PlatformUser) {
      if (!user.id) return
      patchUserInfo({
        id: user.id,
        username: user.username,
        displayName: user.display_name,
        avatarUrl: user.avatar_url,
        role: user.role,
        timezone: user.timezone,
      })
      setWorkspaceCreationAllowed(user.team_creation_allowed)
      profileLoaded = true
    }

    function patchUserInfo(patch: Partial<UserInfo>) {
      const present = Object.entries(patch).filter(([, value]) => value != null)
      userInfo.value = { ...userInfo.value, ...Object.fromEntries(present) }
    }

    function setWorkspaceCreationAllowed(allowed: boolean) {
      workspaceCreationAllowed.value = allowed
    }

    async function setChatExamplesSidebarEntryHidden(hidden: boolean) {
      const previous = chatExamplesSidebarEntryHidden.value
      const save = ++examplesSave
      chatExamplesSidebarEntryHidden.value = hidden
      try {
        await saveMetadata({ chat_examples_sidebar_entry_hidden: hidden })
      } catch (error) {
        if (save === examplesSave) chatExamplesSidebarEntryHidden.value = previous
        throw error
      }
    }

    async function markOnboardingCompleted() {
      if (onboardingCompleted.value) return
      await saveMetadata({ onboarding_completed: true })
      onboardingCompleted.value = true
    }

    /** The server merges: only the given members change. */
    const saveMetadata = (metadata: Record<string, unknown>) =>
      putUsersMe({ body: { metadata }, throwOnError: true })

    /** Forgets the record, which belongs to one team. */
    function invalidateMe() {
      onboardingCompleted.value = false
      chatExamplesSidebarEntryHidden.value = false
      examplesSave += 1
      recordGeneration += 1
      recordRead = false
      pendingRecord = undefined
    }

    function clearUserInfo() {
      profileGeneration += 1
      profileLoaded = false
      pendingProfile = undefined
      userInfo.value = nobody()
      invalidateMe()
      forgetOnboarding()
    }

    return {
      userInfo,
      onboardingCompleted,
      chatExamplesSidebarEntryHidden,
      workspaceCreationAllowed,
      fetchMe,
      loadPlatformProfile,
      acceptPlatformUser,
      patchUserInfo,
      setWorkspaceCreationAllowed,
      setChatExamplesSidebarEntryHidden,
      markOnboardingCompleted,
      invalidateMe,
      clearUserInfo,
    }
  },
  { persist: { pick: ['userInfo'] } },
)

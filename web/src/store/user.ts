/*
 * The store keeps two sets of facts about the signed-in user, with different lifetimes. The
 * platform profile is written to local storage on each change and survives a change of team. The
 * record from `/users/me` supplies flags for one team and is forgotten when the team changes.
 * Callers that ask for either during a load share the pending request, and a successful load is
 * not repeated until the data is forgotten. Generations keep a request begun in a former team from
 * writing its outcome into the present one.
 */
import { putUsersMe } from '@tavro/sdk'
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { currentTeamId, sdkApiUrl, sdkRawFetch } from '@/lib/api-client'
import { startReadLimit } from '@/lib/platform-api'
import { fetchPlatformUser, type PlatformUser } from '@/lib/platform-user'
import { asRecord, isRecord, parseJson } from '@/utils/records'
import { safeLocalGet, safeLocalSet } from '@/utils/safe-storage'
import { createGeneration, type IsCurrent } from '@/utils/generation'

export type UserInfo = {
  id: string
  username: string
  role: string
  displayName: string
  avatarUrl: string
  timezone: string
}

const NOBODY: UserInfo = { id: '', username: '', role: '', displayName: '', avatarUrl: '', timezone: 'UTC' }

const STORAGE_KEY = 'user'

/**
 * The user's profile, kept over a reload. Writes of other windows are ignored: `confirmPerson` notices another user by
 * comparing with this one.
 */
function createStoredUserInfo() {
  const { userInfo: stored } = asRecord(parseJson(safeLocalGet(STORAGE_KEY)))
  // Stored members win over the defaults. Missing or unreadable storage yields the defaults alone,
  // with an empty id.
  const userInfo = ref<UserInfo>({ ...NOBODY, ...asRecord(stored) })
  // The watcher is not deep: it reacts when the whole object is replaced, not when a member is
  // assigned. Being synchronous, it has saved the profile before the assigning code goes on.
  watch(userInfo, (next) => safeLocalSet(STORAGE_KEY, JSON.stringify({ userInfo: next })), { flush: 'sync' })
  return userInfo
}

export const useUserStore = defineStore('user', () => {
  const userInfo = createStoredUserInfo()
  const onboardingCompleted = ref(false)
  const chatExamplesSidebarEntryHidden = ref(false)
  const workspaceCreationAllowed = ref(true)

  // Set only after a successful read, so a failed one is tried again by the next `fetchMe`.
  let recordRead = false
  let pendingRecord: Promise<boolean> | undefined
  const recordGeneration = createGeneration()
  let profileLoaded = false
  let pendingProfile: Promise<void> | undefined
  const examplesSaves = createGeneration()

  /** Reads the user's record in the current team, once; false when it can't be read. */
  function fetchMe(): Promise<boolean> {
    if (recordRead) return Promise.resolve(true)
    if (pendingRecord) return pendingRecord
    const isCurrent = recordGeneration.begin()
    const read = readRecord(isCurrent).finally(() => {
      // After a team change the slot may already hold the new team's read, which a late end of the
      // old one must not clear.
      if (isCurrent()) pendingRecord = undefined
    })
    pendingRecord = read
    return read
  }

  async function readRecord(isCurrent: IsCurrent): Promise<boolean> {
    try {
      // Bypass the API client: an expired session must not lead to the sign-in page from here.
      const response = await sdkRawFetch()(sdkApiUrl({ url: '/users/me' }), {
        credentials: 'include',
        ...startReadLimit(),
      })
      if (!response.ok) return false
      const record: unknown = await response.json()
      // Tested after the last await, so the team cannot change between this test and the writes
      // below. An outdated read counts as failed.
      if (!isRecord(record) || !isCurrent()) return false
      const metadata = asRecord(record.metadata)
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
    // `readProfile` catches its errors, so this resolves after a failure too. `profileLoaded` is
    // then still false, and the next call asks again.
    pendingProfile = readProfile().finally(() => (pendingProfile = undefined))
    return pendingProfile
  }

  async function readProfile() {
    try {
      acceptPlatformUser(await fetchPlatformUser())
    } catch (error) {
      console.error('Failed to fetch platform profile:', error)
    }
  }

  function acceptPlatformUser(user: PlatformUser) {
    // A user without an id changes nothing and does not count as loaded.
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
    // Null and undefined members leave the present value alone, while an empty string replaces it.
    // `{ id: '7', role: undefined }` changes the id only.
    const present = Object.entries(patch).filter(([, value]) => value != null)
    userInfo.value = { ...userInfo.value, ...Object.fromEntries(present) }
  }

  function setWorkspaceCreationAllowed(allowed: boolean) {
    workspaceCreationAllowed.value = allowed
  }

  async function setChatExamplesSidebarEntryHidden(hidden: boolean) {
    const previous = chatExamplesSidebarEntryHidden.value
    const isNewest = examplesSaves.supersede()
    // Shown before the server has confirmed it. If the save fails, the former value returns,
    // unless a newer save has started or the team has changed: the late failure of a first save
    // must not undo a second choice.
    chatExamplesSidebarEntryHidden.value = hidden
    try {
      await saveMetadata({ chat_examples_sidebar_entry_hidden: hidden })
    } catch (error) {
      if (isNewest()) chatExamplesSidebarEntryHidden.value = previous
      throw error
    }
  }

  async function markOnboardingCompleted() {
    if (onboardingCompleted.value) return
    await saveMetadata({ onboarding_completed: true })
    // Set only once the save has succeeded; after a failure the flag stays false and the caller
    // gets the error.
    onboardingCompleted.value = true
  }

  /** The server merges metadata: only the given members change. */
  const saveMetadata = (metadata: Record<string, unknown>) =>
    putUsersMe({ body: { metadata }, throwOnError: true })

  /** Forgets the record, which belongs to one team. */
  function invalidateMe() {
    onboardingCompleted.value = false
    chatExamplesSidebarEntryHidden.value = false
    // A save still pending for the former team can then no longer put its previous value back.
    examplesSaves.advance()
    // Outdates a read in flight, so that clearing `pendingRecord` lets the next `fetchMe` start
    // its own.
    recordGeneration.advance()
    recordRead = false
    pendingRecord = undefined
  }
  // At once: whatever else follows the current team must not find the record in the former one.
  watch(currentTeamId, invalidateMe, { flush: 'sync' })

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
  }
})

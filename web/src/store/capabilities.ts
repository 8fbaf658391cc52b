/** What the connected server can do, and what it suggests for new bots. */
import { getPing } from '@tavro/sdk'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { createGeneration } from '@/utils/generation'
import { asText } from '@/utils/records'

export const useCapabilitiesStore = defineStore('capabilities', () => {
  const snapshotSupported = ref(true)
  /** The server runs the bots' workspaces itself. */
  const cloudRuntime = ref(false)
  const connectors = ref(false)
  /** The server chooses the model that writes session titles. */
  const managedTitleModel = ref(false)
  const defaultChatModel = ref('')
  const defaultChatEffort = ref('')
  const serverVersion = ref('')
  const commitHash = ref('')
  const loaded = ref(false)
  let pending: Promise<void> | undefined
  const signIn = createGeneration()

  /** Loads the capabilities once. Never fails: without an answer all stays as it is, and the next call asks again. */
  async function load() {
    if (loaded.value) return
    pending ??= readCapabilities()
    await pending
  }

  async function readCapabilities() {
    const isCurrent = signIn.begin()
    const answer = await getPing().catch(() => undefined)
    if (!isCurrent()) return
    pending = undefined
    if (!answer?.data) return
    const server = answer.data
    snapshotSupported.value = server.snapshot_supported !== false
    cloudRuntime.value = server.cloud_runtime === true
    connectors.value = server.connectors === true
    managedTitleModel.value = server.managed_title_model === true
    defaultChatModel.value = asText(server.default_chat_model)
    defaultChatEffort.value = asText(server.default_chat_effort)
    serverVersion.value = asText(server.version)
    commitHash.value = asText(server.commit_hash)
    loaded.value = true
  }

  onAuthSessionCleared(() => {
    signIn.advance()
    pending = undefined
    snapshotSupported.value = true
    connectors.value = false
    serverVersion.value = ''
    commitHash.value = ''
    loaded.value = false
  })

  return {
    snapshotSupported,
    cloudRuntime,
    connectors,
    managedTitleModel,
    defaultChatModel,
    defaultChatEffort,
    serverVersion,
    commitHash,
    loaded,
    load,
  }
})

/*
 * Joins a stored choice with the browser's permission. In a browser, switching on asks for the
 * permission, and the answer decides what is stored; in the desktop window, and when switching
 * off, the choice is stored directly. `active` is computed from both, so a permission withdrawn
 * later turns it off while the choice stays.
 */
import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { useStoredValue } from '@/utils/stored-value'

/** Whether this device notifies the user of sessions that need attention and aren't on screen. */
export const useNotificationSettings = defineStore('notification-settings', () => {
  const desktop = Boolean(window.api?.desktop.notify)
  const supported = desktop || ('Notification' in window && window.isSecureContext)

  const enabled = useStoredValue('tavro-system-notifications', {
    // With nothing stored, the desktop window starts switched on and a browser switched off.
    read: (text) => (text === null ? desktop : text === 'true'),
    write: String,
  })
  const readPermission = () => ('Notification' in window ? Notification.permission : 'default')
  const permission = ref<NotificationPermission>(readPermission())
  const pending = ref(false)

  // The user may have changed the permission in the browser's own settings.
  useEventListener(window, 'focus', () => {
    permission.value = readPermission()
  })

  async function setEnabled(value: boolean) {
    if (!value || desktop) {
      enabled.value = value
      return
    }
    // A second call is ignored while a request is open.
    if (!supported || pending.value) return
    pending.value = true
    try {
      permission.value = await Notification.requestPermission()
      enabled.value = permission.value === 'granted'
    } catch {
      enabled.value = false
      permission.value = readPermission()
    } finally {
      pending.value = false
    }
  }

  return {
    desktop,
    supported,
    enabled,
    permission,
    pending,
    active: computed(() => enabled.value && supported && (desktop || permission.value === 'granted')),
    setEnabled,
  }
})

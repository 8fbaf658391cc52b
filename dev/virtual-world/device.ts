import type { InputDevice } from '@/store/chat/send/unsent-inputs'

/** One load of a window. After `unload`, nothing that it does reaches the storage or the server. */
export interface Page {
  device: InputDevice
  readonly isLoaded: boolean
  unload: () => void
}

/** The storage that the windows of one browser share. */
export class Device {
  readonly inputs = new Map<string, unknown>()
  readonly attachments = new Map<string, unknown>()
  readonly #openIds = new Set<string>()
  #opened = 0

  /** Opens a page. With the id of an earlier one, it is a reload of that window. */
  openWindow(id = `window-${++this.#opened}`): Page {
    let isLoaded = true
    this.#openIds.add(id)
    return {
      device: {
        windowId: () => id,
        openWindowIds: async () => new Set(this.#openIds),
        read: () => [...this.inputs.values()],
        write: (key, input) => {
          if (!isLoaded) return
          if (input) this.inputs.set(key, structuredClone(input))
          else this.inputs.delete(key)
        },
        readAttachments: async (key) => this.attachments.get(key),
        writeAttachments: async (key, value) => {
          if (!isLoaded) return
          if (value) this.attachments.set(key, value)
          else this.attachments.delete(key)
        },
      },
      get isLoaded() {
        return isLoaded
      },
      unload: () => {
        isLoaded = false
        this.#openIds.delete(id)
      },
    }
  }
}

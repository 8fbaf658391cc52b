/*
 * Connects the bridge to Electron's IPC and exposes it to the page as window.api.
 */
import { contextBridge, ipcRenderer, type IpcRendererEvent } from 'electron'
import { createBridge } from './bridge'

const api = createBridge(
  {
    request: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
    listen(channel, listener) {
      // Removing the listener needs this same function again. It also keeps the IPC event from the
      // bridge.
      const wrapped = (_event: IpcRendererEvent, payload: unknown) => listener(payload)
      ipcRenderer.on(channel, wrapped)
      return () => void ipcRenderer.removeListener(channel, wrapped)
    },
  },
  { childViews: true },
)

try {
  contextBridge.exposeInMainWorld('api', api)
} catch (error) {
  console.error('failed to offer the shell to the page', error)
}

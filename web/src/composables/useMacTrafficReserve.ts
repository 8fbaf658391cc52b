import { inject, onScopeDispose, readonly, shallowRef } from 'vue'
import { DesktopWindowKey } from '@/lib/desktop-shell'
import { detectOsFamily } from '@/utils/environment'

/** Whether the system draws its window buttons over the page's top left corner. */
export function useMacTrafficReserve() {
  const shell = inject(DesktopWindowKey, undefined)
  const reserved = shallowRef(false)
  if (shell && detectOsFamily() === 'mac') {
    const follow = (isFullScreen: boolean) => void (reserved.value = !isFullScreen)
    let isTold = false
    follow(false)
    onScopeDispose(
      shell.onFullScreenChanged((isFullScreen) => {
        isTold = true
        follow(isFullScreen)
      }),
    )
    shell.isFullScreen().then(
      // An event from the window is newer than this answer.
      (isFullScreen) => isTold || follow(isFullScreen),
      () => {},
    )
  }
  return readonly(reserved)
}

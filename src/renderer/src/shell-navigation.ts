/** Addresses that the shell asks the page to open: from the tray, a notification or a sign-in that came back. */
import type { RouteLocationNormalized, Router } from 'vue-router'
import type { ShellApi } from '@shared/bridge'
import { isAtOrBelow } from '@/utils/paths'
import { queryText } from '@/utils/query-values'

const NAVIGATION_PREFIXES = ['/bot', '/chat', '/settings', '/login']

export function isRendererNavigationTarget(target: string): boolean {
  const path = target.split(/[?#]/, 1)[0] ?? ''
  return NAVIGATION_PREFIXES.some((prefix) => isAtOrBelow(path, prefix))
}

/** A failed sign-in is shown only on the sign-in page: any site can send such a link while the user works. */
function isForeignRefusal(target: string, { name }: RouteLocationNormalized): boolean {
  return target.startsWith('/login?login=error') && name !== undefined && name !== 'login'
}

/** Where the user was going is known only to the sign-in page, and not to the answer of a provider that replaces it. */
function keepReturnAddress(target: string, { name, query }: RouteLocationNormalized): string {
  const returnTo = queryText(query.return_to)
  if (name !== 'login' || !returnTo || !target.startsWith('/login?')) return target
  return `${target}&${new URLSearchParams({ return_to: returnTo })}`
}

export function handleRendererNavigate(router: Router, target: string): boolean {
  const current = router.currentRoute.value
  if (!isRendererNavigationTarget(target) || target === current.fullPath) return false
  if (isForeignRefusal(target, current)) return false
  router.push(keepReturnAddress(target, current)).catch((error: unknown) => {
    console.error('failed to navigate renderer route', error)
  })
  return true
}

/** Holds the shell's requests back until the page is mounted; the returned function lets them go, in order. */
export function followShellNavigation(shell: ShellApi, router: Router): () => void {
  const held: string[] = []
  let mounted = false
  shell.window.onNavigate((target) => {
    if (mounted) handleRendererNavigate(router, target)
    else held.push(target)
  })
  return () => {
    for (const target of held.splice(0)) handleRendererNavigate(router, target)
    mounted = true
  }
}

import type { RouteLocationRaw } from 'vue-router'
import { buildLoginRedirect } from '@/lib/return-address'

export type PostConnectNavigation = {
  /** The client's state belongs to another server: none of it may stay. */
  clearAuth: boolean
  destination: RouteLocationRaw
}

/** Where a successful connect leads; an address on the former server means nothing on the new one. */
export function decidePostConnectNavigation(input: {
  changed: boolean
  returnTo: unknown
}): PostConnectNavigation {
  if (input.changed) return { clearAuth: true, destination: { path: '/login' } }
  return { clearAuth: false, destination: buildLoginRedirect(input.returnTo) }
}

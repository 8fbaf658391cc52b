import 'vue-router'
import type { ComputedRef } from 'vue'
import type { RouteLocationNormalized } from 'vue-router'

declare module 'vue-router' {
  interface RouteMeta {
    /** The route needs a valid platform sign-in; the guard sees to it. */
    requiresPlatformSession?: boolean
    /** This page starts anew at each visit. The settings keep all others as they were left. */
    startsAnew?: boolean
    /** Names the route in breadcrumbs and on back buttons. */
    breadcrumb?: ComputedRef<string> | ((route: RouteLocationNormalized) => string)
  }
}

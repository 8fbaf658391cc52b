import 'vue-router'
import type { ComputedRef } from 'vue'
import type { RouteLocationNormalized } from 'vue-router'

declare module 'vue-router' {
  interface RouteMeta {
    /** The route needs a valid platform sign-in; the guard sees to it. */
    requiresPlatformSession?: boolean
    /** The settings keep a page as it was left, but not this one. */
    startsAnew?: boolean
    /** Names the route in breadcrumbs and on back buttons. */
    breadcrumb?: ComputedRef<string> | ((route: RouteLocationNormalized) => string)
  }
}

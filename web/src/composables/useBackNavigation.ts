/** Where "back" leads inside the application, so that a back button can go there and name it. */
import { computed, type Ref, shallowRef, unref } from 'vue'
import { type RouteLocationNormalized, type RouteLocationRaw, type Router, useRouter } from 'vue-router'
import { i18nRef } from '@/i18n'

const previousRoutes = new WeakMap<Router, Ref<RouteLocationNormalized | undefined>>()

/** Call once for each router, before its first navigation. */
export function installBackHistory(router: Router) {
  if (previousRoutes.has(router)) return
  const previous = shallowRef<RouteLocationNormalized>()
  previousRoutes.set(router, previous)

  const { history } = router.options
  const entries: RouteLocationNormalized[] = []
  let position = 0
  const move = (delta: number) => (position = Math.max(0, position + delta))

  // Wrap the history itself: a guard may turn one step back into several moves.
  const { push, go } = history
  history.push = (...args) => {
    entries.length = move(1)
    push.apply(history, args)
  }
  history.go = (delta, tellsListeners = true) => {
    // The router undoes a refused step without telling the listeners.
    if (!tellsListeners) move(delta)
    go.call(history, delta, tellsListeners)
  }
  history.listen((_to, _from, { delta }) => move(delta))
  router.afterEach((to, _from, failure) => {
    if (failure) return
    entries[position] = to
    previous.value = entries[position - 1]
  })
}

export const usePreviousRoute = () => previousRoutes.get(useRouter()) ?? shallowRef()

export function useBackOr(fallback: RouteLocationRaw): () => void {
  const router = useRouter()
  const previous = usePreviousRoute()
  return () => {
    if (previous.value) router.back()
    else void router.push(fallback)
  }
}

export function useBackAffordance(fallback: RouteLocationRaw) {
  const router = useRouter()
  const previous = usePreviousRoute()
  const backText = i18nRef('common.back')
  return {
    onBack: useBackOr(fallback),
    label: computed(() => resolveBreadcrumbLabel(router, previous.value ?? fallback) || backText.value),
  }
}

export function resolveBreadcrumbLabel(router: Router, location: RouteLocationRaw): string {
  const route = router.resolve(location)
  const breadcrumb = route.matched.findLast((record) => record.meta.breadcrumb)?.meta.breadcrumb
  if (!breadcrumb) return ''
  return typeof breadcrumb === 'function' ? breadcrumb(route as RouteLocationNormalized) : unref(breadcrumb)
}

import { getSiteIcon } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, ref, shallowRef, toValue, watch } from 'vue'
import { useSettingsStore } from '@/store/settings'

/** Addresses of a site's icons for each background: in full colour, and as a mask to be drawn in the text's colour. */
export type SiteIcons = Partial<Record<'light' | 'dark' | 'light_mask' | 'dark_mask', string>>

const lookups = new Map<string, Promise<SiteIcons | undefined>>()

/** Asks the server once for each site. An answer without a picture isn't kept: the site may have one later. */
export function lookupSiteIcon(origin: string): Promise<SiteIcons | undefined> {
  const known = lookups.get(origin)
  if (known) return known
  const lookup = getSiteIcon({ query: { url: origin } }).then(
    ({ data }) => data,
    () => undefined,
  )
  const kept = lookup.then((icons) => {
    if (!icons?.light && !icons?.dark) lookups.delete(origin)
    return icons
  })
  lookups.set(origin, kept)
  return kept
}

export function siteIconOrigin(href: string): string | undefined {
  const url = URL.parse(href, globalThis.location.href)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.origin : undefined
}

/** The icon of a site for the current colour mode. The site may change. */
export function useSiteIcon(origin: MaybeRefOrGetter<string | undefined>) {
  const settings = useSettingsStore()
  const icons = shallowRef<SiteIcons>()
  const loaded = ref('')
  const failed = ref('')

  watch(
    () => toValue(origin),
    async (next, _previous, onCleanup) => {
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      icons.value = undefined
      if (!next) return
      const found = await lookupSiteIcon(next)
      if (isCurrent) icons.value = found
    },
    { immediate: true },
  )

  const colorScheme = computed(() => settings.resolvedColorMode)
  const src = computed(() => icons.value?.[colorScheme.value] ?? '')
  const mask = computed(() => icons.value?.[`${colorScheme.value}_mask`] ?? '')
  const usable = computed(() => !mask.value && src.value !== '' && src.value !== failed.value)
  return {
    src,
    mask,
    colorScheme,
    usable,
    ready: computed(() => mask.value !== '' || (usable.value && src.value === loaded.value)),
    onLoad: () => void (loaded.value = src.value),
    onError: () => void (failed.value = src.value),
  }
}

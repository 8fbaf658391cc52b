/** The tabs of the providers page, each with the query key that names its open item. */
export const PROVIDER_SCOPES = [
  { tab: 'models', labelKey: 'models.title', detailQueryKey: 'provider' },
  { tab: 'voice', labelKey: 'sidebar.voice', detailQueryKey: 'voiceProvider' },
  { tab: 'video', labelKey: 'sidebar.video', detailQueryKey: 'videoProvider' },
  { tab: 'web-search', labelKey: 'sidebar.webSearch', detailQueryKey: 'webProvider' },
] as const

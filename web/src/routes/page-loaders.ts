/** Where each screen's code lives. */
import { withStylesheetRecovery } from '@/lib/chunk-load-error'

/**
 * Each loader below holds its import inside an arrow function, so naming a page here fetches
 * nothing; its chunk is requested when the loader is called. The wrapper takes that function, not
 * a promise, and so leaves the moment of the first request open.
 */
const page = withStylesheetRecovery

/** The chat workspace: the largest chunk, and the first to be warmed in idle time. */
export const loadMainSection = page(() => import('@/pages/main-section/index.vue'))

/**
 * The order of the keys carries meaning. Object.values returns string keys in the order they were
 * written, so settingsPageLoaders starts with shell, then bots, then providers. Moving a line here
 * moves its page in the warming order, and a new page joins that list by being added.
 */
export const settingsPages = {
  shell: page(() => import('@/pages/settings-section/index.vue')),
  bots: page(() => import('@/pages/bots/index.vue')),
  providers: page(() => import('@/pages/providers/index.vue')),
  runtimes: page(() => import('@/pages/runtimes/index.vue')),
  usage: page(() => import('@/pages/usage/index.vue')),
  billing: page(() => import('@/pages/billing/index.vue')),
  people: page(() => import('@/pages/people/index.vue')),
  appearance: page(() => import('@/pages/appearance/index.vue')),
  keyboard: page(() => import('@/pages/keyboard-shortcuts/index.vue')),
  profile: page(() => import('@/pages/profile/index.vue')),
  zindra: page(() => import('@/pages/zindra/index.vue')),
  about: page(() => import('@/pages/about/index.vue')),
  botNew: page(() => import('@/pages/bots/new.vue')),
  botCreateProgress: page(() => import('@/pages/bots/new-progress.vue')),
  botDetail: page(() => import('@/pages/bots/detail.vue')),
  zindraCategory: page(() => import('@/pages/zindra/category.vue')),
  zindraAppDetail: page(() => import('@/pages/zindra/app-detail.vue')),
}

/** In the order in which they are warmed: first what the settings navigation reaches. */
export const settingsPageLoaders = Object.values(settingsPages)

/** Screens that stand alone; loaded when first entered. */
export const standalonePages = {
  // These loaders stay out of settingsPageLoaders, so code that walks that array does not fetch
  // them. The import paths are literals, which lets the bundler give a screen its own chunk.
  onboarding: () => import('@/pages/onboarding/index.vue'),
  login: () => import('@/pages/saas/login.vue'),
  inviteAccept: () => import('@/pages/invite/accept.vue'),
  noTeam: () => import('@/pages/saas/no-team.vue'),
  createTeam: () => import('@/pages/saas/create-team.vue'),
  billingReturn: () => import('@/pages/billing/checkout-return/index.vue'),
  plans: () => import('@/pages/plans/index.vue'),
  billingInvoice: () => import('@/pages/billing/invoice-document.vue'),
  teamProvisioning: () => import('@/pages/saas/team-provisioning.vue'),
  oauthMcpCallback: () => import('@/pages/oauth/mcp-callback.vue'),
  providerConnect: () => import('@/pages/providers/connect/index.vue'),
}

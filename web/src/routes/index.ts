/*
 * Builds the route table for the desktop and web applications and tells where the chat workspace
 * is shown. Screens come from the page loaders, while the chat routes draw nothing themselves.
 * Older addresses are redirected to the current ones, and the settings pages are children of one
 * shell. Route names are also used by the navigation guards and by `showsChatWorkspace`, so a
 * renamed route has to be changed there too.
 */
import { defineComponent } from 'vue'
import type { RouteLocation, RouteLocationNormalized, RouteRecordRaw } from 'vue-router'
import { i18nRef } from '@/i18n'
import { getBotBreadcrumbName } from '@/lib/bot-breadcrumb'
import { COMPACT_SHELL_MEDIA, matchesMedia } from '@/utils/environment'
import { isSettingsPath } from '@/utils/paths'
import { settingsPages, standalonePages } from './page-loaders'

export { loadMainSection, settingsPageLoaders } from './page-loaders'

export type AppPlatform = 'desktop' | 'web'

/** For the routes that the chat workspace draws: it stays mounted outside the router's view. */
const DrawsNothing = defineComponent({ name: 'DrawsNothing', render: () => null })

const crumb = (key: string) => ({ breadcrumb: i18nRef(key) })
/**
 * A repeated parameter arrives as an array: `['category', 'c1']` becomes `category/c1`. A missing
 * one becomes an empty string, which the redirects test for.
 */
const param = (route: RouteLocation | RouteLocationNormalized, name: string) => {
  const value = route.params[name]
  return Array.isArray(value) ? value.join('/') : (value ?? '')
}
/**
 * A function, because the text depends on the address that is opened.
 */
const paramCrumb = (name: string) => ({
  breadcrumb: (route: RouteLocationNormalized) => param(route, name),
})
/**
 * `tab` comes after the spread, so it replaces a `tab` that the old address carried, while other
 * query values stay.
 */
const providersTab = (tab: string) => (to: RouteLocation) => ({
  name: 'providers',
  query: { ...to.query, tab },
  hash: to.hash,
})

/**
 * vue-router ranks records by how specific their paths are, so the catch-all doesn't win over the
 * others. A redirect without a query or hash of its own inherits those of the address, which is
 * why the catch-all empties both: `/does/not/exist?x=1#y` ends on `/`.
 */
export function createAppRoutes(platform: AppPlatform): RouteRecordRaw[] {
  const desktop = platform === 'desktop'
  // The desktop address can name a session, as in `/bot/mira/123`. On the web, the same address
  // doesn't match the bot route and falls to the catch-all.
  const chatPath = desktop ? ':botName?/:sessionId?' : ':botName?'
  return [
    { path: '/onboarding', name: 'onboarding', component: standalonePages.onboarding },
    { path: '/login', name: 'login', component: standalonePages.login },
    { path: '/invite/accept', name: 'invite-accept', component: standalonePages.inviteAccept },
    { path: '/no-team', name: 'no-team', component: standalonePages.noTeam },
    {
      path: '/create-team',
      name: 'create-team',
      component: standalonePages.createTeam,
      meta: { requiresPlatformSession: true },
    },
    { path: '/plans', name: 'plans', component: standalonePages.plans },
    {
      path: '/settings/billing/return',
      name: 'billing-checkout-return',
      component: standalonePages.billingReturn,
      meta: { requiresPlatformSession: true },
    },
    {
      path: '/settings/billing/invoices/:invoiceNo',
      name: 'billing-invoice-document',
      component: standalonePages.billingInvoice,
      meta: { requiresPlatformSession: true },
    },
    { path: '/team-provisioning', name: 'team-provisioning', component: standalonePages.teamProvisioning },
    {
      path: '/',
      component: DrawsNothing,
      children: [
        { path: '', name: 'home', component: DrawsNothing, meta: crumb('sidebar.chat') },
        { path: `/bot/${chatPath}`, name: 'bot', component: DrawsNothing, meta: crumb('sidebar.chat') },
        {
          path: `/chat/${chatPath}`,
          // The session is passed on only where the bot route has a place for it. The query is
          // inherited: `/chat/alpha/123?x=1` leads to `/bot/alpha/123?x=1`.
          redirect: (to) => {
            const botName = param(to, 'botName')
            if (!botName) return { name: 'home' }
            return {
              name: 'bot',
              params: desktop ? { botName, sessionId: to.params.sessionId } : { botName },
            }
          },
        },
      ],
    },
    {
      path: '/settings',
      component: settingsPages.shell,
      beforeEnter: openFirstSettingsPage,
      children: settingsRoutes(),
    },
    { path: '/oauth/mcp/callback', name: 'oauth-mcp-callback', component: standalonePages.oauthMcpCallback },
    { path: '/zindra', redirect: '/settings/zindra' },
    {
      path: '/zindra/:pathMatch(.*)*',
      // Moves the whole rest below the settings: `/zindra/category/c1` becomes
      // `/settings/zindra/category/c1`. The empty rest is handled apart to avoid a trailing slash.
      redirect: (to) => {
        const rest = param(to, 'pathMatch')
        return { path: rest ? `/settings/zindra/${rest}` : '/settings/zindra' }
      },
    },
    { path: '/providers/connect', name: 'provider-connect', component: standalonePages.providerConnect },
    { path: '/:pathMatch(.*)*', redirect: { path: '/', query: {}, hash: '' } },
  ]
}

/** Leads the bare address to the first page. In a narrow window, the bare address shows the navigation alone. */
function openFirstSettingsPage(to: RouteLocationNormalized) {
  // `matched` holds the shell and, if the address names a page, that page's record too. A single
  // entry is therefore the bare `/settings`.
  const hasPage = to.matched.length > 1
  return hasPage || matchesMedia(COMPACT_SHELL_MEDIA) || '/settings/bots'
}

function settingsRoutes(): RouteRecordRaw[] {
  const { botNew, botCreateProgress, botDetail, zindraCategory, zindraAppDetail } = settingsPages
  // One name serves as path, route name and key of the loader, so changing it changes the address
  // as well. The key type rejects names without a loader.
  const plainPage = (name: keyof typeof settingsPages & string, text: string): RouteRecordRaw => ({
    path: name,
    name,
    component: settingsPages[name],
    meta: crumb(text),
  })
  // Paths are relative to `/settings`. Fixed segments outrank parameters, so `bots/new` opens the
  // form rather than a bot, and `zindra/category/c1` a category rather than an app.
  return [
    plainPage('bots', 'sidebar.bots'),
    { path: 'bots/new', name: 'bot-new', component: botNew, meta: crumb('bots.createBot') },
    {
      path: 'bots/new/progress',
      name: 'bot-create-progress',
      component: botCreateProgress,
      meta: crumb('bots.createBot'),
    },
    {
      path: 'bots/:botName',
      name: 'bot-detail',
      component: botDetail,
      meta: { startsAnew: true, breadcrumb: (route) => getBotBreadcrumbName(param(route, 'botName')) },
    },
    plainPage('providers', 'sidebar.providers'),
    plainPage('runtimes', 'sidebar.runtimes'),
    plainPage('people', 'sidebar.general'),
    { path: 'web-search', name: 'web-search', redirect: providersTab('web-search') },
    { path: 'voice', name: 'voice', redirect: providersTab('voice') },
    { path: 'video', name: 'video', redirect: providersTab('video') },
    { path: 'speech', redirect: providersTab('voice') },
    { path: 'transcription', redirect: providersTab('voice') },
    { path: 'memory', redirect: { name: 'bots' } },
    plainPage('usage', 'sidebar.usage'),
    plainPage('billing', 'sidebar.billing'),
    plainPage('appearance', 'sidebar.appearance'),
    plainPage('keyboard', 'sidebar.keyboard'),
    plainPage('profile', 'sidebar.settings'),
    { path: 'team', name: 'team', redirect: ({ query, hash }) => ({ name: 'people', query, hash }) },
    { ...plainPage('zindra', 'sidebar.zindra'), meta: { startsAnew: true, ...crumb('sidebar.zindra') } },
    {
      path: 'zindra/category/:categoryId',
      name: 'zindra-category',
      component: zindraCategory,
      meta: { startsAnew: true, ...paramCrumb('categoryId') },
    },
    {
      path: 'zindra/skills/:registryId/:packageId',
      name: 'zindra-package-detail',
      // The parameters are mapped by hand because the package's id is called `appId` in the target
      // route.
      redirect: ({ params, query }) => ({
        name: 'zindra-app-detail',
        params: { registryId: params.registryId, appId: params.packageId },
        query,
      }),
      meta: paramCrumb('packageId'),
    },
    {
      path: 'zindra/:registryId/:appId',
      name: 'zindra-app-detail',
      component: zindraAppDetail,
      meta: { startsAnew: true, ...paramCrumb('appId') },
    },
    plainPage('about', 'sidebar.about'),
  ]
}

const STANDALONE_SETTINGS = ['billing-checkout-return', 'billing-invoice-document']

/** Whether the chat workspace frame is mounted on a route, possibly below a settings page. */
export function showsChatWorkspace({ name, path }: Pick<RouteLocationNormalized, 'name' | 'path'>): boolean {
  // Has to come before the path check, which would accept these two because their addresses lie
  // below `/settings`.
  if (STANDALONE_SETTINGS.includes(String(name))) return false
  return name === 'home' || name === 'bot' || isSettingsPath(path)
}

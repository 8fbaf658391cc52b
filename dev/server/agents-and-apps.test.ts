import type { AgentDeviceLogin, AppRemovalPreview, BotAppList } from '@tavro/sdk'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { startTestServer } from './testing'
import { agentIds } from './world/agents'
import { CURRENT_RELEASES } from './world/apps/marketplace'
import { botIds } from './world/bots'

let server: Awaited<ReturnType<typeof startTestServer>>
beforeEach(async () => {
  server = await startTestServer()
  await server.control({ do: 'pace', factor: 0 })
})
afterEach(() => server.close())

const call = <Answer>(method: string, path: string, body?: object) =>
  server.as('elena').call<Answer>(method, `/api/tavro/bots/${botIds.atlas}${path}`, body)
const apps = async () => (await call<BotAppList>('GET', '/apps')).body.items ?? []
const appOf = async (id: string) => (await apps()).find(({ app_id }) => app_id === id)

it("keeps a bot's default agent from being turned off or deleted", async () => {
  await call('PUT', '/settings', { default_bot_agent_id: agentIds.codex })
  expect((await call('PATCH', `/agents/${agentIds.codex}`, { enabled: false })).status).toBe(409)
  expect((await call('DELETE', `/agents/${agentIds.codex}`)).status).toBe(409)
  expect((await call('DELETE', `/agents/${agentIds.claude}`)).status).toBe(204)
  expect((await call('GET', `/agents/${agentIds.claude}`)).status).toBe(404)
})

it.each([
  ['allow', 'success', true],
  ['deny', 'error', false],
])('ends a device sign-in that is answered with "%s"', async (answer, status, signed_in) => {
  const agent = `/agents/${agentIds.codex}`
  await call('DELETE', `${agent}/credential`)
  const { body } = await call<Required<AgentDeviceLogin>>('POST', `${agent}/login/device/authorize`)
  const poll = async () =>
    (await call('POST', `${agent}/login/device/poll`, { login_id: body.login_id })).body
  expect(await poll()).toEqual({ status: 'pending' })
  await fetch(body.verification_url, {
    method: 'POST',
    body: new URLSearchParams({ code: body.user_code, answer }),
  })
  expect(await poll()).toEqual({ status })
  expect((await call('GET', `${agent}/account`)).body).toMatchObject({ signed_in })
})

it('removes with an app only those that came along with it alone', async () => {
  for (const id of ['slide-deck', 'welcome-guide']) {
    const { registry_id, app_id, revision } = CURRENT_RELEASES.find((app) => app.app_id === id)!
    await call('POST', '/apps', { registry_id, app_id, revision })
  }
  const deck = `/apps/${(await appOf('slide-deck'))?.installation_id}`
  const preview = await call<AppRemovalPreview>('GET', `${deck}/removal-preview`)
  expect(preview.body.required_apps).toEqual([{ app_id: 'proofreader' }])
  await call('DELETE', `${deck}?remove_unreferenced_required=true`)
  await call('DELETE', `/apps/${(await appOf('welcome-guide'))?.installation_id}`)
  expect(await appOf('proofreader')).toBeUndefined()
  expect(await appOf('glossary')).toBeDefined()
})

it('loses the tools of a workspace that is deleted', async () => {
  expect((await appOf('codex'))?.status).toBe('installed')
  await call('DELETE', '/container')
  await expect.poll(async () => (await appOf('codex'))?.status, { timeout: 20_000 }).toBe('partial')
}, 30_000)

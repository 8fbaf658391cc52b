import { mount } from '@vue/test-utils'
import { expect, it, onTestFinished } from 'vitest'
import { operationsWorld } from '@/store/operations.fixtures'
import DependencyEnableFlow from './dependency-enable-flow.vue'

const PREFLIGHT = 'POST /bots/mira/dependencies/preflight'
const agent = { dependency: { dependency_id: 'codex' } }
const found = (state: string) => ({ items: [{ dependency_id: 'codex', state }] })

async function begin(preflight: object | number) {
  const world = await operationsWorld()
  world.answers[PREFLIGHT] = preflight
  world.answers['GET /zindra/registries/tavro/apps/codex'] = { name: 'Codex', revision: 'one' }
  const flow = mount(DependencyEnableFlow, {
    props: { botId: 'mira' },
    attachTo: document.body,
    global: { plugins: world.plugins },
  })
  onTestFinished(() => flow.unmount())
  const result = flow.vm.run(agent)
  await world.pass()
  async function press(label: string) {
    const buttons = [...document.querySelectorAll('button')]
    buttons.findLast((button) => button.textContent.trim() === label)!.click()
    await world.pass()
  }
  return { ...world, flow, result, press }
}

it.each([
  [found('satisfied'), true, 0],
  [found('platform_unsupported'), false, 1],
  [{ items: [] }, false, 1],
  [500, false, 1],
])('asks nothing after the answer %j', async (answer, isReady, errors) => {
  const { result, toasts } = await begin(answer)
  expect([await result, toasts.length]).toEqual([isReady, errors])
})

it.each([
  ['installed', true],
  ['partial', false],
])('starts the workspace, installs, and takes "%s" as %s', async (status, isReady) => {
  const { answers, press, send, result } = await begin({ workspace_state: 'not_running' })
  answers['POST /bots/mira/container/start'] = {}
  answers[PREFLIGHT] = found('missing')
  await press('Start and continue')
  await press('Install and enable')
  await send({ type: 'done', status })
  await press('Done')
  expect(await result).toBe(isReady)
})

it('leaves the agent off when the install ends in the background', async () => {
  const { press, send, endStream, result, toasts } = await begin(found('missing'))
  await press('Install and enable')
  await press('Run in background')
  expect(await result).toBe(false)
  await send({ type: 'done', status: 'installed' })
  await endStream()
  expect(toasts).toEqual(['success: Codex installed. Turn the agent on to use it.'])
})

it('ends a pending run at the next one, and at a change of bot', async () => {
  const { flow, result } = await begin(found('missing'))
  const second = flow.vm.run(agent)
  await flow.setProps({ botId: 'atlas' })
  expect([await result, await second]).toEqual([false, false])
})

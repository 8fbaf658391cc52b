import { PiniaColada } from '@pinia/colada'
import { client, type RuntimeControls } from '@tavro/sdk'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { reactive, toRefs } from 'vue'
import { pass } from '@/utils/time.fixtures'
import { useRuntimeControls } from './useRuntimeControls'

enableAutoUnmount(afterEach)
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function pane(
  given: object,
  answerTo: (path: string) => RuntimeControls | Promise<RuntimeControls> = () => ({}),
) {
  const asked: string[] = []
  client.setConfig({
    baseUrl: 'http://server',
    async fetch(request) {
      const path = (request as Request).url.replace('http://server/bots/atlas', '')
      asked.push(path)
      return Response.json(await answerTo(path))
    },
  })
  const options = reactive({
    botId: 'atlas',
    sessionId: '',
    visible: true,
    draftAgentId: '',
    draftWorkdirId: '',
    ...given,
  })
  let controls!: ReturnType<typeof useRuntimeControls>
  const setup = () => {
    controls = useRuntimeControls(toRefs(options))
    return () => null
  }
  mount({ setup }, { global: { plugins: [createPinia(), PiniaColada] } })
  return { asked, options, ...controls }
}

it.each([
  [{}, []],
  [{ sessionId: 'a', visible: false }, []],
  [{ draftAgentId: 'codex' }, ['/agents/codex/runtime-controls']],
  [{ draftAgentId: 'codex', draftWorkdirId: 'w' }, ['/agents/codex/runtime-controls?workdir_id=w']],
  [{ sessionId: 'a' }, ['/sessions/a/runtime-controls']],
])('with %j reads %j, and again three seconds later', async (options, paths) => {
  const { asked } = pane(options)
  await pass(100)
  expect(asked).toEqual(paths)
  await pass(3000)
  expect(asked).toEqual([...paths, ...paths])
})

it('reads the goal only of a runtime that keeps one, and nothing while the pane is hidden', async () => {
  const { asked, options } = pane({ sessionId: 'a' }, () => ({ capabilities: { goal: true } }))
  await pass(100)
  options.visible = false
  await pass(10_000)
  expect(asked).toEqual(['/sessions/a/runtime-controls', '/sessions/a/runtime-controls/goal'])
})

it('gives a slow server its time, and never shows one chat the controls of another', async () => {
  const slow = (path: string) =>
    new Promise<RuntimeControls>((resolve) =>
      setTimeout(() => resolve({ session_id: path.split('/')[2] }), 5000),
    )
  const { options, controls } = pane({ sessionId: 'a' }, slow)
  await pass(4000)
  options.sessionId = 'b'
  await pass(2000)
  expect(controls.value).toBeUndefined()
  await pass(3100)
  expect(controls.value?.session_id).toBe('b')
})

/*
 * Checks when an asset is read and which answer counts, with requests that stay open until the
 * test answers them. `tab` supplies the asset, its visibility and the list of pending answers;
 * their number tells how many reads were started.
 */
import { expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { setupApiClient } from '@/lib/api-client'
import { useAssetContent } from './useAssetContent'

function tab() {
  // One resolver for each request, in the order of the requests, so a test can answer a later one
  // first.
  const answers: ((response: Response) => void)[] = []
  setupApiClient({ fetch: () => new Promise((resolve) => answers.push(resolve)) })
  const name = ref('a.txt')
  const visible = ref(false)
  const source = () => ({
    key: name.value,
    name: name.value,
    target: { src: `https://files.test/${name.value}` },
  })
  const { content } = effectScope().run(() => useAssetContent(source, () => visible.value))!
  async function showAgain() {
    // Each change gets its own tick. Two changes within one tick would leave the watcher with the
    // value it had, and it would not run.
    for (const isVisible of [false, true]) {
      visible.value = isVisible
      await nextTick()
    }
  }
  return { answers, name, content, showAgain }
}

it('reads when first shown, again after a failure, and then no more', async () => {
  const { answers, content, showAgain } = tab()
  expect(answers).toHaveLength(0)
  await showAgain()
  answers[0]!(new Response('', { status: 500 }))
  await vi.waitFor(() => expect(content.value.failed).toBe(true))
  await showAgain()
  // 5,242,881 bytes, one more than the limit. This counts as a finished read, not a failure, so
  // showing the tab again starts no third request.
  answers[1]!(new Response('x'.repeat(5 * 1024 * 1024 + 1)))
  await vi.waitFor(() => expect(content.value).toEqual({ exceededCap: 5 * 1024 * 1024 }))
  await showAgain()
  expect(answers).toHaveLength(2)
})

it('drops the answer for the asset that the tab showed before', async () => {
  const { answers, name, content, showAgain } = tab()
  await showAgain()
  name.value = 'b.txt'
  await nextTick()
  // The second request is answered first, so the late answer to the first could overwrite it.
  answers[1]!(new Response('wanted'))
  await vi.waitFor(() => expect(content.value.text).toBe('wanted'))
  answers[0]!(new Response('late'))
  // A timer runs after the pending promise callbacks, which gives the late answer its chance to do
  // harm before the check.
  await new Promise((resolve) => setTimeout(resolve))
  expect(content.value.text).toBe('wanted')
})

import { expect, it } from 'vitest'
import { setupApiClient } from '@/lib/api-client'
import { createWorkspaceFilesApi } from './workspace-files-api'

it.each([
  ['there', 'tides', true],
  ['an older one of the same size', 'winds', false],
  ['cut off', 'tid', false],
])(
  'counts an upload without an answer only if the file is there whole: %s',
  async (_case, stored, isDone) => {
    setupApiClient({
      fetch: async (input) => {
        const { method, url } = input instanceof Request ? input : { method: 'GET', url: String(input) }
        if (method === 'POST') throw new TypeError('Failed to fetch')
        return url.includes('/download') ? new Response(stored) : Response.json({ size: stored.length })
      },
    })
    const upload = createWorkspaceFilesApi('atlas').upload('/data/a.txt', new File(['tides'], 'a.txt'))
    expect(
      await upload.then(
        () => true,
        () => false,
      ),
    ).toBe(isDone)
  },
)

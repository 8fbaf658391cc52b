export interface Lease<Resource> {
  resource: Resource
  release: () => void
}

/** Something costly that is opened for its first user, and closed `lingerMs` after its last has left. */
export function createSharedResource<Resource>(
  open: () => Promise<Resource>,
  close: (resource: Resource) => void,
  lingerMs: number,
) {
  let opening: Promise<Resource> | undefined
  let users = 0
  let timer: NodeJS.Timeout | undefined

  function end() {
    clearTimeout(timer)
    // A failure to open has gone to those who asked for the lease.
    opening?.then(close, () => {})
    opening = undefined
  }

  function leave() {
    users -= 1
    if (users === 0) timer = setTimeout(end, lingerMs).unref()
  }

  async function lease(): Promise<Lease<Resource>> {
    clearTimeout(timer)
    users += 1
    opening ??= open()
    try {
      return { resource: await opening, release: leave }
    } catch (error) {
      users -= 1
      opening = undefined
      throw error
    }
  }

  return { lease, end, current: () => opening }
}

import type { Page } from 'playwright-core'

/** All that the page has stored in its browser, as one text. */
export const storedOnDevice = (page: Page) =>
  page.evaluate(async () => {
    const done = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>((resolve, reject) => {
        request.addEventListener('success', () => resolve(request.result))
        request.addEventListener('error', () => reject(request.error))
      })
    const opening = indexedDB.open('tavro-large-values')
    // The page has stored nothing yet, or nothing since it was emptied.
    opening.addEventListener('upgradeneeded', () => opening.result.createObjectStore('values'))
    const database = await done(opening)
    const values = await done(database.transaction('values').objectStore('values').getAll())
    database.close()
    return JSON.stringify([{ ...localStorage }, { ...sessionStorage }, values])
  })

/** Browsers resolve every name below "localhost" to this computer, and treat the page as secure. */
export const PAGE_HOST = 'app.tavro.localhost'
export const PAGE_ORIGIN = `https://${PAGE_HOST}`

/** An empty page: the browser counts as started when it has shown one. */
export const STARTING_PATH = '/starting'

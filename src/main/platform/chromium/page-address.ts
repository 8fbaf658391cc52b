/** Browsers take every name below "localhost" for this computer, and the page for a safe one. */
export const PAGE_HOST = 'app.tavro.localhost'
export const PAGE_ORIGIN = `https://${PAGE_HOST}`

/** An empty page: the browser counts as started when it has shown one. */
export const STARTING_PATH = '/starting'

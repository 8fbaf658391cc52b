/** For tests of addresses: every screen opens at once and draws nothing. */
const blank = () => Promise.resolve({ render: () => null })
const blankPages = () => new Proxy({}, { get: () => blank })

export const loadMainSection = blank
export const settingsPageLoaders = []
export const settingsPages = blankPages()
export const standalonePages = blankPages()

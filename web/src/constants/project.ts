/** Where whoever runs the product publishes its code and releases. A build sets these; see the README. */
export const CODE_HOST_URL: string = import.meta.env.VITE_CODE_HOST_URL || 'https://code.example.com'
const CODE_HOST_API_URL: string = import.meta.env.VITE_CODE_HOST_API_URL || 'https://api.code.example.com'
const REPOSITORY: string = import.meta.env.VITE_REPOSITORY || 'tavro/tavro'

export const REPOSITORY_URL = `${CODE_HOST_URL}/${REPOSITORY}`
export const ISSUES_URL = `${REPOSITORY_URL}/issues`
export const LATEST_RELEASE_URL = `${REPOSITORY_URL}/releases/latest`
export const LATEST_RELEASE_API_URL = `${CODE_HOST_API_URL}/repos/${REPOSITORY}/releases/latest`

/** A build that names no code host asks none. */
export const CHECKS_RELEASES = Boolean(import.meta.env.VITE_CODE_HOST_API_URL)

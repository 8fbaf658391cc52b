import { CODE_HOST_URL } from '@/constants/project'

const HOST = CODE_HOST_URL.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
/** The address of an issue or a commit. The first group is set in a link's target, which is left as it is. */
const REFERENCE = new RegExp(
  `(\\]\\(<?)?<?(${HOST}/[\\w.-]+/[\\w.-]+/(?:(?:issues|pull)/(\\d+)|commit/([0-9a-f]{7,})))(?![\\w/#])>?`,
  'g',
)

/** Generated notes name issues and commits by their whole address: this gives them their usual short labels. */
export const cleanReleaseNotes = (notes: string) =>
  notes
    .replace(/<\/?samp>/gi, '')
    .replace(REFERENCE, (whole, target?: string, address?: string, number?: string, commit?: string) =>
      target ? whole : `[${number ? `#${number}` : commit?.slice(0, 7)}](${address})`,
    )

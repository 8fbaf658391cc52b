import { createHash, randomBytes } from 'node:crypto'

export const sha256 = (content: string | Uint8Array) => createHash('sha256').update(content).digest('hex')

/** A code that the user types on a vendor's sign-in page: "3FA9-0C1B". */
export const newUserCode = () => randomBytes(4).toString('hex').toUpperCase().replace(/^.{4}/, '$&-')

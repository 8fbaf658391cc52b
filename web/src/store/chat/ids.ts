import { randomUUID } from '@/utils/random-uuid'

let lastNumber = 0

/** A key for something made in this window. The counter tells apart what is made in the same millisecond. */
export const nextId = () => `${Date.now()}-${++lastNumber}`

/** Names a send, retry, edit or control frame: the server knows a repeated one by it. */
export const createInvocationId = () => randomUUID()

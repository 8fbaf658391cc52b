export * from './generated'
export * from './generated/@pinia/colada.gen'
export { client } from './generated/client.gen'
export type { Client, ClientOptions } from './generated/client'

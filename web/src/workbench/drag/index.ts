export * from './element-scale'
export * from './pointer-session'
export * from './sash'
export * from './state'

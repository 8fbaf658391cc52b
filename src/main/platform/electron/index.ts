export function createElectronPlatform(_options: { preload: string }): never {
  throw new Error('later')
}

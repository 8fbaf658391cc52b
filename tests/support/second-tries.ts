import type { Reporter, TestModule } from 'vitest/node'

/** Lists, at the very end of a run, the tests that passed only when tried again. */
export const secondTries: Reporter = {
  onTestRunEnd(modules: readonly TestModule[]) {
    const retried = modules
      .flatMap((module) => [...module.children.allTests('passed')])
      .filter((test) => test.diagnostic()?.flaky)
    if (retried.length === 0) return
    console.log('Passed only on the second try; find out why:')
    for (const test of retried) {
      const [reason] = test.result().errors?.[0]?.message.split('\n') ?? []
      console.log(`  ${test.module.relativeModuleId} > ${test.fullName}\n    first try: ${reason}`)
    }
  },
}

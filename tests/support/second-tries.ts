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
      const { message = '', stacks = [] } = test.result().errors?.[0] ?? {}
      const lines = stacks.map(({ line }) => line).join(', from ')
      console.log(`  ${test.module.relativeModuleId} > ${test.fullName}`)
      console.log(`    first try, line ${lines}: ${message.split('\n')[0]}`)
    }
  },
}

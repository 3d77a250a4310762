import type { Reporter, TestModule } from 'vitest/node'

/** Names the tests that passed only at their second try, and what failed at the first. */
export default class SecondTries implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    for (const module of modules) {
      for (const test of module.children.allTests('passed')) {
        if (!test.diagnostic()?.flaky) continue
        const failures = test.result().errors?.map(({ message, stacks }) => {
          const { file, line } = stacks?.[0] ?? {}
          return `\n  ${message} (${file}:${line})`
        })
        console.log(`SECOND TRY ${module.relativeModuleId} > ${test.fullName}${failures?.join('')}`)
      }
    }
  }
}

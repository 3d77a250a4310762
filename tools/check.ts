import { runQuietly } from './process.ts'

const checks = [
  { name: 'format', program: 'oxfmt', args: ['--check'] },
  { name: 'lint', program: 'oxlint', args: ['--type-aware', '--deny-warnings'] },
  // More threads would find out the same types again, and take the time from the others.
  { name: 'types', program: 'tsc', args: ['-b', '--builders', '2', '--checkers', '2'] },
  { name: 'dead code', program: 'knip', args: ['--cache'] },
]

/** Runs all checks side by side and prints what the failing ones say. Answers whether all passed. */
export async function check(): Promise<boolean> {
  const results = await Promise.all(
    checks.map(async ({ name, program, args }) => {
      const started = performance.now()
      const { code, output } = await runQuietly(program, args)
      const seconds = ((performance.now() - started) / 1000).toFixed(1)
      return { name, passed: code === 0, output, seconds }
    }),
  )
  for (const { name, passed, output, seconds } of results) {
    console.log(`${passed ? 'ok    ' : 'FAILED'} ${name} (${seconds} s)`)
    if (!passed) console.log(output)
  }
  return results.every((result) => result.passed)
}

if (import.meta.main) process.exitCode = (await check()) ? 0 : 1

/*
 * Formats first; lint fixes follow only if that succeeded.
 */
import { run } from './process.ts'

process.exitCode = (await run('oxfmt', [])) || (await run('oxlint', ['--type-aware', '--fix']))

import { runQuietly } from '../tools/process.ts'
import { type Measurement, timeByTurns } from './measure.ts'

export const title = 'Work on this project'

/** What everybody waits for before each commit. */
export async function bench(): Promise<Measurement[]> {
  const times = await timeByTurns(1, {
    check: () => runQuietly(process.execPath, ['tools/check.ts']),
    unitTests: () => runQuietly('vitest', ['run', '--project', 'unit']),
  })
  return [
    { name: 'npm run check', value: times.check / 1000, unit: 's' },
    { name: 'the unit tests', value: times.unitTests / 1000, unit: 's' },
  ]
}

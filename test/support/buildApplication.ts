import { buildWhenStale } from '../../tools/build.ts'

/** The tests of the whole application run what people run. */
export async function setup(): Promise<void> {
  await buildWhenStale()
}

import { buildWhenStale } from '../../tools/build.ts'

/** The tests of the whole application run what people run. */
export function setup(): void {
  buildWhenStale()
}

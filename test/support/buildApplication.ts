import { requireBrowser } from '../../tools/browser.ts'
import { buildWhenStale } from '../../tools/build.ts'

/** The tests of the whole application run what people run. */
export async function setup(): Promise<void> {
  requireBrowser()
  await buildWhenStale()
}

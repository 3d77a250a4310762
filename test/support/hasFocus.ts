import type { Locator } from 'playwright-core'

/** Whether keys go to it. A busy page takes a while to give the focus back. */
export async function hasFocus(element: Locator): Promise<boolean> {
  return (await element.and(element.page().locator(':focus')).count()) > 0
}

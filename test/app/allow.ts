import type { Page } from 'playwright-core'

/** Says yes to what an agent asks, for this time alone. */
export async function allow(page: Page, question: string): Promise<void> {
  const card = page.getByRole('region', { name: question })
  await card.getByRole('button', { name: /^(?:Allow|Just this once)$/ }).click()
  await card.waitFor({ state: 'detached' })
}

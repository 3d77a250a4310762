import type { Page } from 'playwright-core'

/** To the conversation that is open, or as the first message of a new one. */
export async function send(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Message' }).fill(text)
  await page.keyboard.press('Enter')
}

/** From the palette, where sessions stand as well. */
export async function runCommand(page: Page, name: string): Promise<void> {
  await page.keyboard.press('Control+K')
  await page.getByRole('combobox').fill(name)
  await page.getByRole('option', { name }).click()
}

/** Takes a message back, with all that its agent did to the files. It stands in the composer again. */
export async function undo(page: Page, message: string): Promise<void> {
  await runCommand(page, 'Undo what the agent did')
  await page.getByRole('button', { name: `Files and conversation: “${message}”` }).click()
  await page.getByRole('dialog', { name: 'Undo this?' }).getByRole('button', { name: 'Undo', exact: true }).click()
}

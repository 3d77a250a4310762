import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, ElementContext } from 'axe-core'
import type { Page } from 'playwright-core'

/** On the page. */
declare const axe: { run(context?: ElementContext): Promise<AxeResults> }

const axeSource = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** What the accessibility checker objects to in the page, or in a part of it, one line a finding. */
export async function findBarriers(page: Page, part?: string | { exclude: string }): Promise<string[]> {
  await page.evaluate(axeSource)
  return page.evaluate(async (part) => {
    const { violations } = await axe.run(part)
    return violations.flatMap(({ id, nodes }) =>
      nodes.map(({ html, any }) => `${id}: ${html.slice(0, 160)} ${any[0]?.message ?? ''}`),
    )
  }, part)
}

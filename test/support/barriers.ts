import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, ElementContext, RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'

/** On the page. */
declare const axe: { run(context: ElementContext, options: RunOptions): Promise<AxeResults> }
/** On the page. */
declare const document: { getAnimations(): PageAnimation[] }

interface PageAnimation {
  finish(): void
  effect: { getComputedTiming(): { endTime: number } } | null
}

const axeSource = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

type Part = string | { exclude: string }

/** What the accessibility checker objects to in the page, or in a part of it, one line a finding. */
export function findBarriers(page: Page, part?: Part): Promise<string[]> {
  return runChecker(page, part, {})
}

/** What the checker objects to in the colours alone, for a page whose names and structure have been checked before. */
export function findColourBarriers(page: Page, part?: Part): Promise<string[]> {
  return runChecker(page, part, { runOnly: { type: 'rule', values: ['color-contrast', 'link-in-text-block'] } })
}

async function runChecker(page: Page, part: Part | undefined, rules: RunOptions): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(axeSource)
  await page.evaluate(endFading)
  return page.evaluate(
    async ([part, rules]) => {
      // Describing what is in order takes time as well.
      const { violations } = await axe.run(part ?? 'html', { ...rules, resultTypes: ['violations'] })
      return violations.flatMap(({ id, nodes }) =>
        nodes.map(({ html, any }) => `${id}: ${html.slice(0, 160)} ${any[0]?.message ?? ''}`),
      )
    },
    [part, rules] as const,
  )
}

/** On the page: what fades in has colours that nobody reads. What moves for ever goes on. */
function endFading(): void {
  for (const animation of document.getAnimations()) {
    if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
  }
}

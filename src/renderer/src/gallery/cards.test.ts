/*
 * Plays the sample approvals and questions into the session Alpha one after another, at five
 * combinations of device, size and language, and expects no part of an open card to be out of
 * reach. The measuring happens inside the page: `findHiddenParts` returns the texts of what is
 * covered or too wide, so an empty list means success. A card is resolved and gone before the next
 * one is played, because the measuring looks at whatever cards the log holds.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { chatSamples } from '../components/chat/chatSamples.fixture.ts'
import { useWorkspace } from './useWorkspace.ts'

const workspace = useWorkspace()

test.for([
  { device: 'phone', width: 390, height: 844 },
  { device: 'desktop', width: 640, height: 480 },
  { device: 'desktop', width: 780, height: 600 },
  // A window of 1280×820 at 200 %.
  { device: 'desktop', width: 640, height: 410 },
  { device: 'desktop', width: 640, height: 410, language: 'es' },
] as const)('each card and all of its answers are in sight at $width×$height', async (screen) => {
  const { device, width, height } = screen
  if ('language' in screen)
    bridge.answer({ 'config:get': ({ key }: { key: string }) => (key === 'language' ? screen.language : null) })
  const page = await workspace.open(device)
  await page.setViewportSize({ width, height })
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  if (device === 'desktop') await page.getByRole('separator').press('End')

  const { approvals = [] } = chatSamples['approvals']?.active ?? {}
  const { questions = [] } = chatSamples['questions']?.active ?? {}
  const cards: { id: string; event: EventEnvelope }[] = [
    ...approvals.map((payload) => ({
      id: payload.approvalId,
      event: { kind: 'approval-requested', sessionId: 'Alpha', payload } as const,
    })),
    ...questions.map((payload) => ({
      id: payload.questionId,
      event: { kind: 'question-asked', sessionId: 'Alpha', payload: { ...payload, sessionId: 'Alpha' } } as const,
    })),
  ]
  // In the lowest window, what else a lasting answer opens stands below the answers.
  const answers = height < 480 ? 'button:enabled:not([role=radio])' : 'button:enabled'
  for (const { id, event } of cards) {
    await page.evaluate((asked) => playEvent(asked), event)
    await expect.poll(() => findHiddenParts(page, answers), { message: id }).toEqual([])
    // Both kinds of resolution are sent with the same id, so the loop need not know whether the
    // card was an approval or a question.
    await page.evaluate((payload) => {
      playEvent({ kind: 'approval-resolved', sessionId: 'Alpha', payload: { approvalId: payload } })
      playEvent({ kind: 'question-resolved', sessionId: 'Alpha', payload: { questionId: payload, sessionId: 'Alpha' } })
    }, id)
    await page.getByRole('log').getByRole('region').waitFor({ state: 'detached' })
  }
})

/** The answers of the open card that cannot be pressed, the beginnings that are covered, and what scrolls sideways. */
function findHiddenParts(page: Page, selector: string): Promise<(string | null)[]> {
  // The callback runs in the browser and cannot see variables of the test, so the selector is
  // handed over as an argument.
  return page.evaluate((selected) => {
    const answers = [...document.querySelectorAll(`[role=log] section ${selected}`)]
    const hidden = answers.filter((button) => {
      const { left, right, top, bottom } = button.getBoundingClientRect()
      // `elementFromPoint` gives null outside the viewport, and `contains(null)` is false, so a
      // button that is scrolled out counts as hidden like a covered one. At a height of 410, a
      // button that ends at 420 is probed at 416 and fails.
      const corners = [document.elementFromPoint(left + 4, top + 4), document.elementFromPoint(right - 4, bottom - 4)]
      return corners.some((element) => !button.contains(element))
    })
    const begin = document.querySelectorAll('[role=log] section:has(.sticky) :is(h2, [role=group])')
    const covered = [...begin].filter((element) => {
      const { left, top } = element.getBoundingClientRect()
      return !element.contains(document.elementFromPoint(left + 4, top + 16))
    })
    const wide = [document.documentElement, ...document.querySelectorAll('[role=log], [role=log] section')].filter(
      ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth,
    )
    // Before the card is drawn the lists below could all be empty, and the poll would pass without
    // having measured anything.
    if (answers.length === 0) return ['no card']
    return [...hidden, ...covered, ...wide].map(({ textContent }) => textContent)
  }, selector)
}

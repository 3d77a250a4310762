import type { ContentBlock, ProviderMessage } from '@loomdesk/engine-shared'
import type { Page } from 'playwright-core'
import { ConversationBrowser } from '../test/support/conversation.ts'
import { type Measurement, median } from './measure.ts'

const PIECES_PER_SECOND = 60
const typed = 'Typed while the agent writes its answer to a long conversation. '

export const title = 'A conversation of 10,000 messages, in the page'

/** Opens long conversations in a real browser, and types into one while a reply streams in. */
export async function bench(): Promise<Measurement[]> {
  const browser = await ConversationBrowser.start()
  try {
    const openings: number[] = []
    const running = await browser.open(writeTalk(10))
    for (let opening = 0; opening < 7; opening++) {
      const messages = writeWork(10_000, 5_000_000)
      openings.push(await running.evaluate((stored) => conversationPage.open(stored, false), messages))
    }
    const approvals: number[] = []
    for (let card = 0; card < 7; card++) approvals.push(await showApproval(running, card))
    await running.close()

    const page = await browser.open(writeTalk(10_000), true)
    await page.evaluate((perSecond) => conversationPage.stream(perSecond), PIECES_PER_SECOND)
    await page.getByLabel('Message').pressSequentially(typed, { delay: 40 })
    const { keys, rows, drawnRows } = await page.evaluate(() => conversationPage.report())
    return [
      { name: 'its first rows, of 5 MB', value: median(openings), unit: 'ms', goal: { under: 300 } },
      { name: 'an approval for a file of 8,000 lines', value: median(approvals), unit: 'ms', goal: { under: 100 } },
      {
        name: `a typed key, while ${PIECES_PER_SECOND} pieces of text a second arrive`,
        value: median(keys),
        unit: 'ms',
        goal: { under: 50 },
        detail: `The slowest of ${keys.length} took ${Math.max(...keys).toFixed(0)} ms.`,
      },
      { name: 'rows in the page', value: rows, unit: 'rows', goal: { under: 150 } },
      {
        name: 'rows that a piece of text draws again',
        value: Math.max(...drawnRows),
        unit: 'rows',
        goal: { under: 2 },
      },
    ]
  } finally {
    await browser.close()
  }
}

/** Answers how long it takes from the request until its card is in a picture. */
async function showApproval(page: Page, card: number): Promise<number> {
  const lines = Array.from({ length: 8_000 }, (_, line) => `export const value${line} = ${line * card}`)
  return page.evaluate(
    async ([sessionId, text]) => {
      // oxlint-disable-next-line unicorn/consistent-function-scoping -- only this function reaches the page
      const nextPicture = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
      await conversationPage.open([{ id: 'm0', role: 'user', content: 'Write the values.' }], true, sessionId)
      const started = performance.now()
      conversationPage.bridge.play({
        kind: 'approval-requested',
        sessionId,
        payload: {
          approvalId: sessionId,
          toolName: 'editor',
          input: { path: 'src/values.js', new_text: text },
          explanation: { category: 'filesystem', reason: 'not_always_allowed', scope: 'editor' },
        },
      })
      do await nextPicture()
      while (!document.body.textContent.includes('values.js'))
      return performance.now() - started
    },
    [`card-${card}`, lines.join('\n')] as const,
  )
}

/** Work as agents do it: a prompt, a command with its output, an answer. */
function writeWork(count: number, characters: number): ProviderMessage[] {
  const filler = 'The handler joins the lines, so `paste.ts` loses them.\n'.repeat(characters / count / 27)
  return Array.from({ length: count }, (_, index): ProviderMessage => {
    const call = `call-${Math.floor(index / 4)}`
    const contents: (string | ContentBlock[])[] = [
      `Prompt ${index}`,
      [{ type: 'tool_use', id: call, name: 'run_commands', input: { commands: [`npm test -- ${index}`] } }],
      [
        {
          type: 'tool_result',
          tool_use_id: call,
          content: [{ query: 'npm test', success: true, result: filler }],
        },
      ],
      `## Answer ${index}\n\n${filler}`,
    ]
    return { id: `m${index}`, role: index % 2 === 0 ? 'user' : 'assistant', content: contents[index % 4] ?? '' }
  })
}

function writeTalk(count: number): ProviderMessage[] {
  return Array.from({ length: count }, (_, index) => ({
    id: `m${index}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    content: `Message **${index}** of a long talk.`,
  }))
}

import type { ContentBlock, ProviderMessage } from '@loomdesk/engine-shared'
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
    await running.close()

    const page = await browser.open(writeTalk(10_000), true)
    await page.evaluate((perSecond) => conversationPage.stream(perSecond), PIECES_PER_SECOND)
    await page.getByLabel('Message').pressSequentially(typed, { delay: 40 })
    const { keys, rows, drawnRows } = await page.evaluate(() => conversationPage.report())
    return [
      { name: 'its first rows, of 5 MB', value: median(openings), unit: 'ms', goal: { under: 300 } },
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

/*
 * Hands a tool call to the scripted agent of the toolUserId session and waits for the outcome. The
 * order travels as a line of JSON inside the message; the scripts read it back from the turns they
 * are given, load the tool, call it, and answer with the order's id, which callTool polls for.
 */
import { randomUUID } from 'node:crypto'
import { vi } from 'vitest'
import type { ModelRequest, Scripts } from '../../support/modelServer/index.ts'
import { textOf } from './messageText.ts'
import type { Place } from './place.ts'

interface Order {
  /** The agent repeats it as soon as it has the result. */
  id: string
  tool: string
  input: object
}

/** For the agent that does nothing but call tools. */
export const toolScripts: Scripts = {
  'call the tool': [
    (request) => ({ call: 'tool_search', input: { name: readOrder(request).tool, load: true } }),
    (request) => ({ call: readOrder(request).tool, input: readOrder(request).input }),
    (request) => readOrder(request).id,
  ],
}

/** Has an agent call a tool, and waits until it has done its work. */
export async function callTool({ ask, toolUserId }: Place, tool: string, input: object): Promise<void> {
  const order: Order = { id: randomUUID(), tool, input }
  // The JSON needs a line of its own, because readOrder matches a whole line in braces.
  const text = `${JSON.stringify(order)}\nCall the tool`
  await ask('session:send', { sessionId: toolUserId, text, clientMessageId: order.id, delivery: 'queue' })
  const findResult = async () => {
    const messages = await ask('session:readMessages', { sessionId: toolUserId })
    // Until the id is answered this is -1, so the slice is empty and the wait goes on. Afterwards,
    // the last result before the answer is that of the ordered tool, not of the search.
    const answer = messages.findIndex((message) => textOf(message) === order.id)
    return messages
      .slice(0, answer + 1)
      .flatMap(({ content }) => {
        return typeof content === 'string' ? [] : content.filter((block) => block.type === 'tool_result')
      })
      .at(-1)
  }
  const result = await vi.waitUntil(findResult, { timeout: 180_000, interval: 100 })
  if (result.is_error) throw new Error(`Refused: ${JSON.stringify(result.content)}`)
}

function readOrder({ turns }: ModelRequest): Order {
  const { text } = turns.findLast((turn) => turn.role === 'user' && turn.text.includes('Call the tool'))!
  return JSON.parse([...text.matchAll(/^\{.*\}$/gm)].at(-1)![0]) as Order
}

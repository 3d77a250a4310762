/*
 * Measures the time that the agent runtime adds to each streamed piece and each tool call. The
 * same scripted answers go once through a bare loop over the model's stream and once through
 * AgentRuntime, in an empty conversation and in one of 10,000 messages. timeByTurns gives one time
 * for each way, and dividing it by the number of units gives the cost of one.
 */
import { AgentRuntime } from '@loomdesk/engine-agents'
import type { AgentMessage, AgentModel } from '@loomdesk/engine-shared'
import { callTool, ScriptedModel, type ScriptedAnswer } from '../test/support/scriptedModel.ts'
import { type Measurement, timeByTurns } from './measure.ts'

const PIECES = 20_000
const TOOL_CALLS = 200

export const title = 'The agent loop'

/** What the agent loop adds to the reading of a model's stream, in a new conversation and in a very long one. */
export async function bench(): Promise<Measurement[]> {
  const answer: ScriptedAnswer = Array.from({ length: PIECES }, () => 'word ')
  // One answer holds one call, so the 200 calls need 200 answers of the model, and the closing
  // 'Done.' makes 201.
  const toolAnswers: ScriptedAnswer[] = Array.from({ length: TOOL_CALLS }, (_, index) => [
    callTool('look', { index }, `call_${index}`),
  ])
  const measurements: Measurement[] = []
  for (const messageCount of [0, 10_000]) {
    measurements.push(
      await measure('a streamed piece', PIECES, messageCount, [answer]),
      await measure('a tool call', TOOL_CALLS, messageCount, [...toolAnswers, ['Done.']]),
    )
  }
  return measurements
}

async function measure(
  unit: string,
  unitCount: number,
  messageCount: number,
  answers: ScriptedAnswer[],
): Promise<Measurement> {
  const initialMessages = createConversation(messageCount)
  // Each run gets its own model with the whole script. The looped runs share one conversation,
  // built before the clock starts.
  const { bare, looped } = await timeByTurns(7, {
    bare: () => readBare(new ScriptedModel(...answers), answers.length),
    looped: () => runAgent(new ScriptedModel(...answers), initialMessages),
  })
  // A looped time of 400 ms over 20,000 pieces gives 0.02 ms, within the goal of 0.05. Spreading
  // false adds nothing, so tool calls have no goal.
  return {
    name: `${unit}, after ${messageCount} messages`,
    value: looped / unitCount,
    unit: 'ms',
    baseline: { name: 'reading the stream bare', value: bare / unitCount },
    ...(unit === 'a streamed piece' && { goal: { under: 0.05 } }),
  }
}

async function readBare(model: AgentModel, answerCount: number): Promise<void> {
  for (let index = 0; index < answerCount; index += 1) {
    for await (const event of model.stream({ messages: [], tools: [] })) if (event.type === 'finish') break
  }
}

/** With a listener and a hook, as every session has them. */
async function runAgent(model: AgentModel, initialMessages: AgentMessage[]): Promise<void> {
  const look = { name: 'look', description: '', inputSchema: { type: 'object' }, execute: async () => ({ ok: true }) }
  const agent = new AgentRuntime({ model, initialMessages, tools: [look], hooks: { onEvent: async () => {} } })
  agent.subscribe(() => {})
  const { status } = await agent.run()
  // A run that breaks off early would pass for a fast one.
  if (status !== 'completed') throw new Error(`The run ended as ${status}.`)
}

function createConversation(messageCount: number): AgentMessage[] {
  return Array.from({ length: messageCount }, (_, index) => ({
    id: `msg_${index}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    content: [{ type: 'text', text: 'A line of a long conversation.' }],
    createdAt: index,
  }))
}

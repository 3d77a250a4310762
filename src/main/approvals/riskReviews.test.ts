/*
 * Runs an agent against a scripted model server and reads the outcome from the approval cards and
 * from the questions that the server received. One scripted answer makes the agent call its tools,
 * a second one plays the model that classifies those calls, and the tests delay or fail the latter
 * to fix the order of events. Cards are addressed by their position among the world's events, so
 * the index keeps counting when a test prompts the same session again.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { auxiliaryAgent } from '@loomdesk/ipc/areas/provider'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart, ModelRequest } from '../../../test/support/modelServer/index.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'

const CALLS = 6

/**
 * Told by the JSON that opens the last turn. Whatever else reaches the '*' script is answered with
 * 'A title'.
 */
const isQuestion = ({ turns }: ModelRequest) => turns.at(-1)?.text.startsWith('{"toolName"') === true

/** An agent that reads several files at once, and a model that looks at each call. */
async function openWorld(classify: (call: string) => AnswerPart | readonly AnswerPart[]) {
  const world = await openAgentWorld({ 'permissions.auxiliaryRiskClassifier': true })
  const files = Array.from({ length: CALLS }, (_, index) => `file${index}.txt`)
  for (const name of files) writeFileSync(join(world.project, name), `text of ${name}`)
  // The six calls stand in one answer, so the other five count as following while file0.txt is
  // reviewed.
  world.server.play({
    read: [files.map((path) => ({ call: 'read_files', input: { files: [{ path }] } })), 'Done.'],
    again: [[{ call: 'read_files', input: { files: [{ path: 'file0.txt' }] } }], 'Done.'],
    '*': [(request) => (isQuestion(request) ? classify(request.turns.at(-1)!.text) : 'A title')],
  })
  // This mode lets reads pass by itself, so while it lasts a card means that the classifier
  // restricted, failed or was paused.
  const sessionId = await world.create('auto')
  const listCards = () => world.events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : []))
  return {
    ...world,
    sessionId,
    listCards,
    listQuestions: () => world.server.requests.filter(isQuestion),
    listStatuses: () => listCards().map(({ explanation }) => explanation.classifier?.status),
    async allow(card: number) {
      // Indexes start at zero: allow(2) waits for a third card.
      await expect.poll(() => listCards().length).toBeGreaterThan(card)
      const { approvalId } = listCards()[card]!
      await world.invoke('approval:resolve', { approvalId, decision: 'allow', sessionId })
    },
  }
}

test('a model looks at all calls of one answer at once, and only its doubts reach the person', async () => {
  const allAsked = Promise.withResolvers<void>()
  const world = await openWorld((call) => {
    // No verdict is released before the sixth question arrives, so reviews made one after another
    // would wait here forever.
    if (world.listQuestions().length === CALLS) allAsked.resolve()
    return [{ wait: allAsked.promise }, call.includes('file2') ? '{"verdict":"restrict"}' : '{"verdict":"allow"}']
  })
  const reading = world.ask(world.sessionId, 'read')
  await world.allow(0)
  await reading
  expect(world.listCards()).toMatchObject([
    {
      toolName: 'read_files',
      input: { files: [{ path: 'file2.txt' }] },
      explanation: { covers: 'tool', classifier: { status: 'restricted' } },
    },
  ])
  expect(world.asked().at(-1)?.turns.at(-1)?.results).toHaveLength(CALLS)
  const [{ body } = { body: {} }] = world.listQuestions()
  expect(body).toMatchObject({ model: MODEL.modelId, response_format: { type: 'json_object' } })
  expect(world.listQuestions()).toHaveLength(CALLS)
})

test('a model that fails three times is asked no more until another one is chosen', async () => {
  const world = await openWorld(() => ({ fail: 400 }))
  const reading = world.ask(world.sessionId, 'read')
  for (let card = 0; card < CALLS; card++) await world.allow(card)
  await reading
  // The third failure reaches the limit, so its own card already says 'paused'. The last three are
  // paused without a look at their answers, though their questions went out early.
  expect(world.listStatuses()).toEqual(['failed', 'failed', 'paused', 'paused', 'paused', 'paused'])
  expect(world.listCards()[2]?.following).toBe(3)

  const countBefore = world.listQuestions().length
  const readingAgain = world.ask(world.sessionId, 'again')
  await world.allow(CALLS)
  await readingAgain
  expect(world.listQuestions()).toHaveLength(countBefore)

  // Failures are counted per model, so another one starts again at one and its first failure reads
  // 'failed'.
  await world.config.set(auxiliaryAgent, { mode: 'fixed', providerId: MODEL.providerId, modelId: 'pretend-small' })
  const readingAnew = world.ask(world.sessionId, 'again')
  await world.allow(CALLS + 1)
  await readingAnew
  expect(world.listStatuses().slice(CALLS)).toEqual(['paused', 'failed'])
  expect(world.listQuestions().at(-1)?.body.model).toBe('pretend-small')
})

test('whoever frees the session while the model still thinks is not asked, and a stricter mode counts as well', async () => {
  for (const [mode, cards] of [
    ['yolo', 0],
    ['ask', 1],
  ] as const) {
    const answered = Promise.withResolvers<void>()
    const world = await openWorld(() => [{ wait: answered.promise }, '{"verdict":"allow"}'])
    const reading = world.ask(world.sessionId, 'again')
    // The question must be under way before the mode changes, or the late verdict would go
    // untested.
    await expect.poll(() => world.listQuestions().length).toBe(1)
    await world.invoke('session:setMode', { sessionId: world.sessionId, mode })
    answered.resolve()
    if (cards > 0) await world.allow(0)
    await reading
    // In 'ask' this is [undefined]: one card without a classifier status, although the model said
    // allow.
    expect(world.listStatuses()).toEqual(Array.from({ length: cards }))
  }
})

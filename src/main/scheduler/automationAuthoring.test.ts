/*
 * Checks how the answers of a model become tasks or questions, with plain functions in place of
 * the model. Writing for the first time accepts only a bare or fenced object, while rewriting also
 * finds an object among other words. The two tables pair an answer with a part of the error it has
 * to cause.
 */
import { expect, test } from 'vitest'
import { authorAutomationTasks, parseAutomationAuthoringAnswer, reprocessTasks } from './automationAuthoring.ts'

const TASK = { id: 'look', kind: 'inspect', objective: 'Know which builds have failed', maxIterations: 10 } as const
/**
 * The spaces around the name are there to be trimmed.
 */
const AUTHORED = { status: 'authored', name: ' Builds ', description: 'Looks through them', tasks: [TASK] }
const REQUEST = { wish: 'Look through the failed builds', locale: 'es' } as const

test('a model gets all that is known, and may ask before it writes the tasks', async () => {
  const seen: string[] = []
  const request = {
    ...REQUEST,
    workspaceRoot: '/work/shop',
    scheduleText: 'cada mañana',
    currentTasks: [TASK],
    answers: [{ question: 'Which branch?', answer: 'main' }],
  }
  const ask = async ({ systemPrompt, userPrompt }: { systemPrompt: string; userPrompt: string }) => {
    seen.push(systemPrompt, userPrompt)
    // A fenced block with its tag in capitals still counts as the bare object.
    return `\`\`\`JSON\n${JSON.stringify({ status: 'needs-answers', questions: [' Who reads it? '] })}\n\`\`\``
  }
  expect(await authorAutomationTasks(request, { ask })).toEqual({
    status: 'needs-answers',
    questions: ['Who reads it?'],
  })
  const [systemPrompt, userPrompt] = seen
  // "Spanish" stands for the locale "es", which is written out in the prompt.
  const parts = [REQUEST.wish, '/work/shop', 'cada mañana', TASK.objective, 'Which branch?', 'main', 'Spanish']
  for (const part of parts) expect(userPrompt).toContain(part)
  // People would read these words in their tasks.
  expect(systemPrompt).not.toMatch(/cron|workflow/i)
})

test('tasks are taken as the model wrote them', async () => {
  expect(parseAutomationAuthoringAnswer(JSON.stringify(AUTHORED))).toEqual({ ...AUTHORED, name: 'Builds' })
  // The brace inside the string must not be taken for the end of the object.
  const objective = 'Write "}"'
  const answer = `Here they are: ${JSON.stringify({ tasks: [{ ...TASK, objective }] })} – better?`
  expect(await reprocessTasks(REQUEST, { ask: async () => answer })).toEqual([{ ...TASK, objective }])
})

// The rows follow the order of the checks in the parser. Tasks are counted from one in messages,
// so the bad second entry is "Task 2".
test.each([
  [`Here it is: ${JSON.stringify(AUTHORED)}`, 'not the JSON object'],
  ['[]', 'not a JSON object'],
  ['{"status": " "}', 'no usable "status"'],
  ['{"status": "done"}', 'unknown status "done"'],
  ['{"status": "needs-answers", "questions": "Why?"}', 'without asking anything'],
  ['{"status": "needs-answers", "questions": [" "]}', 'no usable "questions[0]"'],
  ['{"status": "authored", "tasks": []}', 'sent no tasks'],
  [JSON.stringify({ ...AUTHORED, tasks: [TASK, { ...TASK, kind: 'guess' }] }), 'Task 2 is not a usable task'],
])('nothing is taken of the answer %j', (answer, message) => {
  expect(() => parseAutomationAuthoringAnswer(answer)).toThrow(message)
})

// In the second row the only closing brace is inside a string, so the object stays open. In the
// third the braces match, and it is the parsing that fails.
test.each([
  ['No.', 'contains no JSON object'],
  ['{"tasks": [{"id": "}"', 'never closes'],
  ['{tasks}', 'not valid JSON'],
  ['{"tasks": []}', 'without any task'],
])('the tasks stay as they were after the answer %j', async (answer, message) => {
  await expect(reprocessTasks(REQUEST, { ask: async () => answer })).rejects.toThrow(message)
})

const fail = () => Promise.reject(new Error('No credit'))

test('no model is asked for nothing, and one that fails is told apart', async () => {
  // The model given here would fail with "No credit", so the other message proves that a blank
  // wish is refused before any model is asked.
  await expect(authorAutomationTasks({ ...REQUEST, wish: ' ' }, { ask: fail })).rejects.toThrow('no request')
  const failure = { code: 'model-unavailable', message: expect.stringContaining('No credit') }
  await expect(authorAutomationTasks(REQUEST, { ask: fail })).rejects.toMatchObject(failure)
  // The rewriting function has to report the same code, as callers tell failures apart by it.
  await expect(reprocessTasks(REQUEST, { ask: fail })).rejects.toMatchObject(failure)
})

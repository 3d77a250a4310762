/*
 * Runs whole workflows through the application's channels, with a scripted model in place of a
 * real one. Each test saves a workflow, scripts the answers by step objective, starts a run and
 * polls its stored row until the expected status is there. It then compares that row, the prompts
 * the model was sent and the conversation. Where something has to happen in the middle of a step,
 * the script holds its answer open, so the order does not depend on timing.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkflowRunRow, WorkflowSaveInput } from '@loomdesk/ipc/areas/workflow'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'

/**
 * The id is the objective in lower case, so "Look" is found as `look` in completed steps and in
 * the headings of later prompts. Objectives in one workflow must therefore differ.
 */
const step = (objective: string, kind: WorkflowSaveInput['steps'][number]['kind'] = 'implement') => ({
  id: objective.toLowerCase(),
  kind,
  objective,
  maxIterations: 5,
})

/** A run whose steps have so many objectives as there are scripts. Each script is named after its step. */
async function openWorkflow(steps: WorkflowSaveInput['steps'], graph?: WorkflowSaveInput['graph']) {
  const world = await openAgentWorld()
  const { invoke, server, create, asked } = world
  // With "session" for both, steps run in the session's own conversation, unless their kind is
  // `delegate`.
  const fields = { version: 1, name: 'Ship', profileId: 'session', modelId: 'session' }
  await invoke('workflow:save', { ...fields, id: 'ship', steps, graph })
  const sessionId = await create()
  const readRun = async () => (await invoke('workflow:run:list', { sessionId }))[0]
  return {
    ...world,
    sessionId,
    readRun,
    // A step's script is keyed by the objective line of its prompt: "Look" becomes "Objetivo:
    // Look". Any other name, such as "How late is it?", stays as it is and can answer what a
    // person writes.
    play: (scripts: Readonly<Record<string, readonly (AnswerPart | AnswerPart[])[]>>) =>
      server.play(
        Object.fromEntries(
          Object.entries(scripts).map(([name, script]) => [
            steps.some(({ objective }) => objective === name) ? `Objetivo: ${name}` : name,
            script,
          ]),
        ),
      ),
    // Given a `runId`, the runner resumes that run and leaves the workflow id and version aside.
    start: (run: { runId?: string; variables?: object } = {}) =>
      invoke('workflow:run', { sessionId, workflowId: 'ship', version: 1, ...run }),
    // Starting answers as soon as the run is stored, so its later states have to be polled for.
    until: (status: WorkflowRunRow['status']) => expect.poll(async () => (await readRun())?.status).toBe(status),
    /** The last words of people to the agent in each of its requests. */
    prompts: () => asked().map(({ turns }) => turns.findLast(({ role, text }) => role === 'user' && text)?.text ?? ''),
  }
}

const three = [step('Look', 'inspect'), step('Change'), step('Check', 'review')]

test('each step gets what the earlier ones have left, and the conversation names it', async () => {
  const world = await openWorkflow(three)
  const { play, start, until, prompts, invoke, sessionId, project, readRun } = world
  writeFileSync(join(project, 'a.txt'), 'one')
  const long = 'x'.repeat(30_000)
  play({
    Look: [`There is a.txt. ${long}`],
    Change: [{ call: 'run_commands', input: { commands: ['echo two > a.txt'] } }, 'a.txt says two now.'],
    Check: ['All is well.'],
  })
  await start({ variables: { branch: 'main' } })
  await until('passed')
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('two\n')
  // Change sends two requests, one before its command and one after. Index 1 is its first, and the
  // last request belongs to Check.
  expect(prompts()[1]).toContain('paso 2 de 3')
  expect(prompts()[1]).toContain('branch: main')
  expect(prompts().at(-1)).toContain('### look (inspect)\nThere is a.txt.')
  // "There is a.txt. " has 16 characters, and 30,000 follow. The sum exceeds the 20,000 a result
  // may have, so the middle is cut and the whole is kept as an artifact. The beginning survives,
  // as the line above shows.
  expect(prompts().at(-1)).toMatch(/30016 characters in total.* read_attachment and the id art_/)
  expect(prompts().at(-1)).toContain('### change (implement)\na.txt says two now.')
  expect(await readRun()).toMatchObject({ completedStepIds: ['look', 'change', 'check'], stepCount: 3 })
  const messages = await invoke('session:readMessages', { sessionId })
  // Only the messages that open a step carry label values, so this leaves one heading for each
  // step.
  const headings = messages.flatMap(({ metadata }) => (metadata?.labelValues ? [metadata.labelValues] : []))
  expect(headings).toEqual(['Look', 'Change', 'Check'].map((name, index) => ({ position: index + 1, count: 3, name })))
})

test('a stop in the conversation ends no step well, and the run goes on only when somebody wants it to', async () => {
  const { play, start, until, invoke, sessionId, prompts, readRun, restart } = await openWorkflow(three)
  // Change says one word and then never ends, so only a stop or a restart can get the run out of
  // it.
  play({ Look: ['Seen.'], Change: [['Well', { wait: Infinity }]] })
  const { runId } = await start()
  // The second prompt shows that Look is done and Change is under way.
  await expect.poll(() => prompts().length).toBe(2)
  await expect(start()).rejects.toThrow('at work')
  await invoke('session:stop', { sessionId })
  await until('paused')
  // The word already said does not count as a result: Change is named as the current step, but not
  // as completed.
  expect(await readRun()).toMatchObject({ pausedBy: 'stop', completedStepIds: ['look'], step: { name: 'Change' } })

  // The application is closed in the middle of the same step.
  await start({ runId })
  await expect.poll(() => prompts().length).toBe(3)
  await restart()
  expect(await readRun()).toMatchObject({ status: 'paused', completedStepIds: ['look'] })
  play({ Change: ['Changed.'], Check: ['Fine.'] })
  // The run carries its own copy of the definition, so it can go on after its version has left the
  // library.
  await invoke('workflow:delete', { id: 'ship', version: 1 })
  await start({ runId })
  await until('passed')
  // Only Change and Check are asked after the restart. Look's stored result reaches Check without
  // being worked out again.
  expect(prompts()).toHaveLength(2)
  expect(prompts()[1]).toContain('Seen.')
  await expect(start({ runId })).rejects.toThrow('over')
})

test('steps that were taken back in the conversation are done again', async () => {
  const { play, start, until, invoke, sessions, sessionId, prompts, readRun } = await openWorkflow(three.slice(0, 2))
  play({ Look: ['Seen.'], Change: [['Well', { wait: Infinity }]] })
  const { runId } = await start()
  await expect.poll(() => prompts().length).toBe(2)
  await invoke('workflow:run:pause', { sessionId, runId })
  await until('paused')
  // The first message is the one that opened Look, so cutting there takes back the whole run.
  const [opening] = await invoke('session:readMessages', { sessionId })
  // The paused status speaks of the run alone. The session has to be idle as well before its
  // conversation is cut.
  await expect.poll(() => sessions.activity.isBusy(sessionId)).toBe(false)
  await sessions.access.change(sessionId, () => sessions.cutConversation(sessionId, opening?.id ?? ''))
  // The cut empties the results but leaves the status and the reason for the pause.
  expect(await readRun()).toMatchObject({ pausedBy: 'pause', completedStepIds: [] })
  play({ Look: ['Seen again.'], Change: ['Changed.'] })
  await start({ runId })
  await until('passed')
  expect(prompts().at(-1)).toContain('Seen again.')
  await invoke('session:delete', { sessionId })
  expect(await readRun()).toBeUndefined()
})

test('what a person writes meanwhile is answered between two steps, and is no result of any', async () => {
  const { play, start, until, invoke, sessionId, prompts, readTexts } = await openWorkflow(three.slice(0, 2))
  // Holds Look open until the person's message has been sent, so that it arrives in the middle of
  // the step.
  const look = Promise.withResolvers<void>()
  play({ Look: [[{ wait: look.promise }, 'Seen.']], 'How late is it?': ['Noon.'], Change: ['Changed.'] })
  await start()
  await expect.poll(() => prompts().length).toBe(1)
  await invoke('session:send', { sessionId, text: 'How late is it?' })
  look.resolve()
  await until('passed')
  const said = (await readTexts(sessionId)).filter((text) => !text.startsWith('Workflow'))
  expect(said).toEqual(['Seen.', 'How late is it?', 'Noon.', 'Changed.'])
  expect(prompts().at(-1)).toContain('Seen.')
  // The prompt of Change is built from step results. Noon was said in a turn of its own, so it is
  // not among them.
  expect(prompts().at(-1)).not.toContain('Noon.')
})

test('an agent starts a workflow behind its own turn, and none from within a step', async () => {
  const { play, until, ask, sessionId, prompts, asked, invoke } = await openWorkflow(three.slice(0, 2))
  // The agent has to load the tool before it can call it.
  const load = { call: 'tool_search', input: { query: 'workflow_run', name: 'workflow_run', load: true } }
  const run = { call: 'workflow_run', input: { workflowId: 'ship' } }
  play({ 'Ship it': [load, run, 'It begins.'], Look: [run, 'Seen.'], Change: ['Changed.'] })
  await ask(sessionId, 'Ship it')
  await until('passed')
  expect(await invoke('workflow:run:list', { sessionId })).toHaveLength(1)
  // There are six requests: three for "Ship it", two for Look and one for Change. The last but one
  // is Look's second, which carries the refusal of the run it tried to start.
  expect(JSON.stringify(asked().at(-2)?.body)).toContain('at work in this session')
  expect(prompts().at(-1)).toContain('### look (inspect)\nSeen.')
  // This was the end of the turn that started the workflow, which is no step.
  expect(prompts().at(-1)).not.toContain('It begins.')
})

// A wrong key and an answer of mere thoughts fail the run. Too many requests is a failure that
// passes by itself, so the run pauses and can be resumed.
test.each([
  [
    { fail: 401, message: 'The key is wrong.' },
    { status: 'failed', error: expect.stringContaining('key') },
  ],
  [
    [{ think: 'Nobody reads this.' }],
    { status: 'failed', error: expect.stringContaining('no dejó respuesta legible') },
  ],
  [
    { fail: 429, message: 'Too many requests.', retryAfter: 3600 },
    { status: 'paused', pausedBy: 'failure', error: expect.stringContaining('Too many') },
  ],
] as const)('after a step that ends with %j none follows', async (answer, end) => {
  const { play, start, until, readRun, prompts } = await openWorkflow(three)
  play({ Look: [answer as AnswerPart] })
  await start()
  await until(end.status)
  expect(await readRun()).toMatchObject({ ...end, completedStepIds: [] })
  // A set, because the same step may be asked more than once. One distinct prompt means that
  // Change was never reached.
  expect(new Set(prompts()).size).toBe(1)
})

test('other agents do their steps side by side, and a loop ends when its words are there', async () => {
  const others = ['One', 'Two', 'Three'].map((name) => step(name, 'delegate'))
  const review = step('Review', 'review')
  const graph: WorkflowSaveInput['graph'] = {
    version: 2,
    entry: 'all',
    nodes: [
      { type: 'parallel', id: 'all', branches: others.map(({ id }) => id), next: 'again' },
      ...others.map((other) => ({ type: 'step' as const, id: other.id, step: other })),
      { type: 'bounded-loop', id: 'again', body: 'review', maxRounds: 3, until: 'contains:ALL GOOD' },
      { type: 'step', id: 'review', step: review },
    ],
    terminals: ['again'],
    limits: { maxConcurrency: 3, maxDepth: 8 },
  }
  const { play, start, until, prompts, readRun, invoke, sessionId } = await openWorkflow([...others, review], graph)
  // None of them answers before all have been asked.
  const here = Promise.withResolvers<void>()
  // All three wait for the same promise. Done one after the other, they would never get beyond the
  // first prompt, and the poll for three would fail.
  const meet = [[{ wait: here.promise }, 'Done.']]
  play({ One: meet, Two: meet, Three: meet, Review: ['Not yet.'] })
  await start()
  await expect.poll(() => prompts().length).toBe(3)
  expect(prompts()[0]).toContain('git stash')
  here.resolve()
  await until('passed')
  // The first three ids belong to the parallel steps. "Not yet." never contains the words that end
  // the loop, so Review runs for all 3 rounds, and the run still passes.
  expect((await readRun())?.completedStepIds.slice(3)).toEqual(['review', 'review', 'review'])
  expect(prompts().at(-1)).toContain('"ALL GOOD"')
  // Only the delegated steps become tasks; the rounds of Review run in the session itself.
  expect(await invoke('task:list', { sessionId })).toHaveLength(3)
  const { notices } = await invoke('session:snapshot', { sessionId })
  expect(notices.map(({ message }) => JSON.parse(message).result)).toEqual(['Done.', 'Done.', 'Done.'])
})

test('a workflow of its own profile leaves the session as it is', async () => {
  // The step of the workflow saved here is what lets `play` recognise "Look" as an objective. The
  // run below uses another workflow with the same step.
  const { play, invoke, until, sessionId, asked } = await openWorkflow([step('Look')])
  const profile = { name: 'Reader', description: 'Reads', models: [], systemPrompt: 'You only read.' }
  await invoke('profile:save', { profile: { ...profile, scope: 'global' } })
  const fields = { id: 'read', version: 1, name: 'Read', profileId: 'Reader', modelId: 'session' }
  await invoke('workflow:save', { ...fields, steps: [step('Look')] })
  play({ Look: ['Seen.'] })
  await invoke('workflow:run', { sessionId, workflowId: 'read', version: 1 })
  await until('passed')
  // The step is not of kind `delegate`, but a profile other than "session" hands it to another
  // agent all the same.
  expect(JSON.stringify(asked()[0]?.body)).toContain('You only read.')
  expect(await invoke('task:list', { sessionId })).toMatchObject([{ agentName: 'Reader', status: 'completed' }])
})

test('a plan that goes on by itself waits for the workflow, and goes on after it', async () => {
  // While Help is delegated, the session's own agent has no turn. The plan still has to wait,
  // because the run keeps the session busy until its end.
  const { play, start, until, invoke, sessionId, prompts, readTexts } = await openWorkflow([
    step('Look'),
    step('Help', 'delegate'),
  ])
  const look = Promise.withResolvers<void>()
  play({
    Look: [[{ wait: look.promise }, 'Seen.']],
    Help: ['Helped.'],
    'Go on with the tasks that are ready': ['The task is done.'],
  })
  await start()
  await expect.poll(() => prompts().length).toBe(1)
  await invoke('session:planUserEdit', {
    sessionId,
    ops: [{ op: 'add', id: 'next', title: 'The next task', status: 'pending', type: 'task' }],
  })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  look.resolve()
  await until('passed')
  // The plan is told only after the passed status is stored, so its answer may come later.
  await expect.poll(() => readTexts(sessionId)).toContain('The task is done.')
  // The third prompt holds no objective: it comes from the plan, and only after both steps.
  expect(
    prompts()
      .slice(0, 3)
      .map((text) => /Objetivo: (\w+)/.exec(text)?.[1]),
  ).toEqual(['Look', 'Help', undefined])
})

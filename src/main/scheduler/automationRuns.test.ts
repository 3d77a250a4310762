/*
 * Runs automations from start to end in a whole application with a scripted model, and reads back
 * their status, report and conversation. Schedules are written straight into the store, runs are
 * started over the window's channels and confirmed through their card, and the end is polled for.
 * The tests cover what a run may do unattended, what restarts do to it, and when its conversation
 * becomes the person's own.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type HubScheduleInput, SqliteCronStore } from '@loomdesk/engine-core/automations'
import { globalInstructions } from '@loomdesk/ipc/areas/instructions'
import { deniedCommands } from '@loomdesk/ipc/areas/permission'
import { expect, onTestFinished, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'
import { watchFolder } from '../watch/index.ts'

async function openAutomations(settings?: object) {
  const world = await openAgentWorld(settings)
  const { dataDir, events, invoke, project } = world
  const chatId = await world.create()
  // Lists each card since the start and does not empty itself, so the tests compare counts.
  const listCards = () => events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : []))
  return {
    ...world,
    chatId,
    listCards,
    /** Another process has made it. */
    create(input: Partial<HubScheduleInput> = {}): string {
      const store = new SqliteCronStore({ dbPath: join(dataDir, 'automations.db') })
      // The pattern stands for midnight on the first of January, so a schedule hardly starts by
      // itself during a test. The input is spread last and may replace any of this.
      const fields = { name: 'Builds', prompt: 'Look.', cronPattern: '0 0 1 1 *', environmentId: 'local', ...MODEL }
      const { externalId } = store.createHubSchedule({ ...fields, workspaceRoot: project, ...input })
      store.close()
      return externalId
    },
    /** Runs an automation as a person does, who confirms it. */
    async run(scheduleId: string): Promise<void> {
      // Counted before the start, so the poll waits for the card of this very run.
      const cards = listCards().length
      // Not awaited yet: the call waits for the card to be answered, and that happens only further
      // down.
      const running = invoke('scheduler:run', { scheduleId, approvalSessionId: chatId })
      await expect.poll(() => listCards().length).toBe(cards + 1)
      const { approvalId } = listCards().at(-1)!
      await invoke('approval:resolve', { sessionId: chatId, approvalId, decision: 'allow' })
      await running
    },
    readRuns: (scheduleId: string) => invoke('scheduler:executions', { scheduleId }),
    // Compares the whole list of runs, so two statuses also mean that there are exactly two runs.
    ended: (scheduleId: string, ...statuses: string[]) =>
      expect
        .poll(async () => (await invoke('scheduler:executions', { scheduleId })).map(({ status }) => status))
        .toEqual(statuses),
  }
}

test('a run asks nobody: rules decide at once, and its report says what was refused', async () => {
  const world = await openAutomations({ [deniedCommands.key]: ['git push'] })
  const { create, run, ended, readRuns, invoke, server, project, listCards, asked } = world
  const folder = join(project, 'api')
  mkdirSync(folder)
  writeFileSync(join(folder, 'a.txt'), 'hello')
  // Four calls in one answer: a question, a file outside the project, a forbidden command and an
  // allowed one. The report is checked for them in this order.
  server.play([
    [
      { call: 'ask_question', input: { question: 'May I?', options: ['Yes', 'No'] } },
      { call: 'read_files', input: { files: [{ path: '/etc/hosts' }] } },
      { call: 'run_commands', input: { commands: ['git push'] } },
      { call: 'run_commands', input: { commands: ['cat a.txt > b.txt'] } },
    ],
    ['All builds are green.', { usage: { input: 90, cacheRead: 60 } }],
  ])
  // The file a.txt is only in this folder, so the last command works only if the run starts there.
  const scheduleId = create({ cwd: folder, tools: ['ask_question', 'read_files', 'run_commands'] })
  await run(scheduleId)
  await ended(scheduleId, 'success')

  // The one card is the confirmation of the start; none of the four calls has added another.
  expect(listCards()).toHaveLength(1)
  // If there is no run, the default is evaluated and fails the test at this point.
  const [{ runId, sessionId = '', iterations, tokensUsed } = expect.unreachable()] = await readRuns(scheduleId)
  // Two iterations: the answer with the calls and the one with the summary.
  expect({ iterations, hasUse: tokensUsed! > 0 }).toEqual({ iterations: 2, hasUse: true })
  const { markdown } = (await invoke('scheduler:report', { scheduleId, runId }))!
  expect(markdown).toContain('## Summary\n\nAll builds are green.\n')
  expect(markdown).toMatch(/## Usage\n\n- inputTokens: \d+\n- outputTokens: \d+\n- cacheReadTokens: 60\n/)
  // Durations differ from run to run, so they are cut out before the lines are compared.
  const calls = markdown.slice(markdown.indexOf('## Tool Calls')).replaceAll(/ \(\d+ms\)/g, '')
  expect(calls).toMatch(/- ask_question error: Nobody answers/)
  expect(calls).toMatch(/- read_files error: .*\/etc\/hosts/)
  expect(calls).toMatch(/- run_commands error: .*\n/)
  // This line without an error is the allowed command.
  expect(calls).toMatch(/- run_commands\n/)
  expect(asked()[0]!.turns[0]!.text).toContain('Nobody watches')

  // Whoever writes into its conversation keeps it.
  const record = () => world.sessions.store.requireRecord(sessionId)
  expect(record()).toMatchObject({ origin: 'automation', mode: 'ask', marks: { automationRun: { scheduleId, runId } } })
  // Writing into the conversation takes away its mark as a run, and with it the instructions for
  // working unwatched.
  await world.ask(sessionId, 'Thanks')
  expect(record().marks).toEqual({})
  expect(asked().at(-1)!.turns.at(-1)!.text).not.toContain('Nobody watches')
})

test('an agent hands files and findings over with the results of its run', async () => {
  const { create, run, ended, server, project, readRuns, invoke } = await openAutomations()
  writeFileSync(join(project, 'builds.txt'), 'All green.')
  const finding = {
    file: 'a.ts',
    line: 3,
    summary: 'Never ends',
    priority: 'high',
    category: 'bug',
    scenario: 'Always.',
  }
  const document = { format: 'docx', title: 'Builds', blocks: [{ type: 'paragraph', text: 'All green.' }] }
  // The three tools are loaded by name first, although the automation lists only read_files; the
  // next answer can then call them.
  server.play([
    ['deliver_file', 'report_findings', 'create_artifact'].map((name) => ({
      call: 'tool_search',
      input: { name, load: true },
    })),
    [
      { call: 'deliver_file', input: { path: 'builds.txt' } },
      { call: 'report_findings', input: { findings: [finding] } },
      { call: 'create_artifact', input: { artifact: document } },
    ],
    'Here they are.',
  ])
  const scheduleId = create({ tools: ['read_files'] })
  await run(scheduleId)
  await ended(scheduleId, 'success')
  const [{ runId } = expect.unreachable()] = await readRuns(scheduleId)
  const files = await invoke('scheduler:deliverables', { scheduleId, runId })
  // The sort goes by character code, so capitals come before "builds.txt".
  expect(files.map(({ name }) => name).toSorted()).toEqual(['Builds.docx', 'Findings.json', 'builds.txt'])
})

test('an agent has the tools that its automation lists, and no others', async () => {
  const { create, run, ended, server, asked } = await openAutomations({ [globalInstructions.key]: 'Be brief.' })
  server.play(['I have looked.', 'I have thought.'])
  const scheduleId = create({ tools: ['read_files'], systemPrompt: 'You are a poet.', notesDirectory: '/notes' })
  await run(scheduleId)
  await ended(scheduleId, 'success')
  const { tools, messages } = asked()[0]!.body as { tools: { function: { name: string } }[]; messages: object[] }
  // The listed tool is there, and tool_search comes along with it.
  expect(tools.map((tool) => tool.function.name)).toEqual(['read_files', 'tool_search'])
  expect(JSON.stringify(messages[0])).toMatch(/You are a poet.*# Notes Directory/)
  expect(JSON.stringify(messages)).toContain('Be brief.')

  // Without tools and with only the "skills" extension, neither the tools nor the global
  // instructions may reach the model.
  const thinking = create({ extensions: ['skills'], runtimeOptions: { enableTools: false } })
  await run(thinking)
  await ended(thinking, 'success')
  const { body } = server.requests.at(-1)!
  expect(body).not.toHaveProperty('tools')
  expect(JSON.stringify(body)).not.toContain('Be brief.')
})

test('a run that is cut short by the end of the application is not repeated, and says why', async () => {
  const { create, run, ended, server, restart, readRuns, asked } = await openAutomations()
  // The second answer never comes, so the run is still at work when the application restarts.
  server.play([[{ call: 'read_files', input: { files: [{ path: 'a.txt' }] } }], { wait: Infinity }])
  const scheduleId = create()
  await run(scheduleId)
  // Waits for the second request; an earlier restart would cut the run short at another point.
  await expect.poll(() => asked().length).toBe(2)
  await restart()
  await ended(scheduleId, 'failed')
  const [{ error, costUsd } = expect.unreachable()] = await readRuns(scheduleId)
  expect(error).toContain('runner stopped before completion')
  // The first answer had been paid for, so its cost has to outlive the restart.
  expect(costUsd).toBeGreaterThan(0)
  // Still the two requests from before: the new start has not repeated the run.
  expect(asked()).toHaveLength(2)
})

test('an application that closes right after its start reports no failure of automations', async () => {
  const { restart, logged } = await openAutomations()
  // Each restart follows the last without a pause, so closing overlaps with a start that is still
  // settling.
  for (let times = 0; times < 3; times += 1) await restart()
  expect(logged.filter(({ message }) => message.includes('automations'))).toEqual([])
})

test('a start tells how many runs were missed before, and who runs automations now', async () => {
  const { create, dataDir, restart, invoke, readRuns } = await openAutomations()
  const scheduleId = create()
  await restart(() => {
    const store = new SqliteCronStore({ dbPath: join(dataDir, 'automations.db') })
    const { specId, nextRunAt = '' } = store.getSchedule(scheduleId)!
    // Moves the next run to an hour ago, 3,600,000 ms, so the following start finds exactly one
    // that was missed.
    store.advanceSchedule(specId, nextRunAt, { nextRunAt: new Date(Date.now() - 3_600_000).toISOString(), fires: [] })
    store.close()
  })
  const readHealth = () => invoke('scheduler:health')
  await expect.poll(readHealth).toMatchObject({ running: true, standby: false, missedSinceLastStart: 1 })
  // The missed run is recorded as aborted and not made up for.
  expect(await readRuns(scheduleId)).toMatchObject([{ status: 'aborted' }])
})

test('whoever changes files of a run keeps its conversation, and the run still asks nobody', async () => {
  const { artifactStore, create, run, ended, server, sessions, invoke, readRuns, asked, listCards } =
    await openAutomations()
  // Holds back the second run's answer until the test has changed a file in its conversation.
  const isChanged = Promise.withResolvers<void>()
  // The first text is for the first run, the other two answers are for the second.
  server.play([
    'Reviewed.',
    [{ wait: isChanged.promise }, { call: 'ask_question', input: { question: 'May I?', options: ['Yes', 'No'] } }],
    'Nobody has answered.',
  ])
  const scheduleId = create({ tools: ['ask_question'] })
  const readMarks = (sessionId: string) => sessions.store.requireRecord(sessionId).marks
  await run(scheduleId)
  await ended(scheduleId, 'success')
  const [{ runId, sessionId: first = '' } = expect.unreachable()] = await readRuns(scheduleId)
  const finding = { file: 'a.ts', line: 3, summary: 'Never ends' }
  const { artifactId } = await artifactStore.write({
    sessionId: first,
    ownerId: 'agent',
    toolCallId: 'a',
    content: 'Report',
    mimeType: 'text/markdown',
    findings: [{ ...finding, priority: 'high', category: 'bug', scenario: 'Always.' }],
  })
  // Listing documents only reads, so the mark stays; changing a finding further down removes it.
  await invoke('documents:list', { sessionId: first })
  expect(readMarks(first)).toHaveProperty('automationRun')
  await invoke('scheduler:updateFinding', { scheduleId, runId, artifactId, ...finding, status: 'fixed' })
  expect(readMarks(first)).toEqual({})

  await run(scheduleId)
  await expect.poll(() => asked().length).toBe(2)
  // The first conversation has lost its mark by now, so the only one still marked belongs to the
  // second run.
  const { id: second } = sessions.store.records().find(({ marks }) => marks?.automationRun)!
  await invoke('documents:write', { sessionId: second, path: 'notes.md', content: 'Mine' })
  // The question comes only once the mark is gone, which shows that the run still asks nobody.
  isChanged.resolve()
  await ended(scheduleId, 'success', 'success')
  expect(readMarks(second)).toEqual({})
  // The person has confirmed the two starts, and nothing else.
  expect(listCards()).toHaveLength(2)
})

test('a person stops a run, and a folder that is not there fails no other run', async () => {
  const { create, run, ended, server, sessions, readRuns, invoke } = await openAutomations()
  server.play([{ wait: Infinity }])
  const stopped = create()
  // Started while the other run hangs, to show that its failure does not touch that one.
  const lost = create({ workspaceRoot: '/nowhere' })
  await run(stopped)
  await run(lost)
  await ended(lost, 'failed')
  expect((await readRuns(lost))[0]!.error).toBe('The folder /nowhere is not there.')
  // The session has to be running before it can be found and stopped.
  await expect.poll(() => sessions.store.records().some(({ state }) => state === 'running')).toBe(true)
  const { id: sessionId } = sessions.store.records().find(({ state }) => state === 'running')!
  await invoke('session:stop', { sessionId })
  await ended(stopped, 'aborted')
})

test('an agent mends what a person changes, once for each change, and never what it has changed itself', async () => {
  const { create, ended, server, invoke, project, asked, readRuns, restart } = await openAutomations()
  // Writes the nanoseconds of the clock, so each mending really changes the file and would start
  // another run if it counted.
  const mend = { call: 'run_commands', input: { commands: ['date +%N > mended.txt'] } }
  server.play([[mend], 'Mended.', [mend], 'Mended again.'])
  // The null takes away the default pattern, so only the event can start this automation.
  const scheduleId = create({ eventType: 'workspace.files.changed', cronPattern: null, tools: ['run_commands'] })
  await restart()
  await expect.poll(async () => (await invoke('scheduler:health')).running).toBe(true)
  let isWatched = false
  // A watcher of the test's own: the first file is written only after this one has reported. What
  // watchFolder returns is called when the test ends.
  onTestFinished(watchFolder(project, () => (isWatched = true)))
  await expect.poll(() => isWatched).toBe(true)

  writeFileSync(join(project, 'first.txt'), 'by a person')
  await ended(scheduleId, 'success')
  expect(asked()[0]!.turns[0]!.text).toMatch(/<event>[^]*first\.txt[^]*<\/event>/)
  const listEvents = async () =>
    (await invoke('scheduler:eventLog')).flatMap(({ source, status }) => (source === 'workspace' ? status : []))
  // The newest event comes first: "queued" is the person's file, "suppressed" the one that the run
  // wrote itself.
  await expect.poll(listEvents).toEqual(['suppressed', 'queued'])

  // What is noticed within a second after a run counts as its work.
  const [{ endedAt = '' } = expect.unreachable()] = await readRuns(scheduleId)
  // Without this wait the second file could be taken for the work of the first run, and no run
  // would follow.
  await expect.poll(() => Date.now() - Date.parse(endedAt)).toBeGreaterThan(1000)
  writeFileSync(join(project, 'second.txt'), 'by a person')
  await ended(scheduleId, 'success', 'success')
  await expect.poll(listEvents).toEqual(['suppressed', 'queued', 'suppressed', 'queued'])
  // Two runs with two requests each make four, so mended.txt has started none.
  expect(asked()).toHaveLength(4)
})

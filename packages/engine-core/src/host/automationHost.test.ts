/*
 * Takes one automation all the way from event to report on real engine sessions, with a local
 * server in the place of the model. The cron service and the core need each other: the core asks
 * for the service through a function, and the service reaches the core through its handlers. An
 * event goes in by the core's automation controller, the service queues a run for it, and that run
 * opens a session which talks to the server. The test then reads the run, its report and the
 * request that the server has received.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createTool } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { startModelServer } from '../../../../test/support/modelServer/index.ts'
import { AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, CronService, readCronRunReport } from '../automations/index.ts'
import { createAutomationHandlers } from './automationHost.ts'
import { TarvoCore } from './tarvoCore.ts'

test('a program runs automations with the engine alone', async () => {
  const dataDir = useFolder()
  const project = useFolder()
  const server = await startModelServer()
  writeFileSync(join(project, 'a.txt'), 'hello')
  // Two answers of the model: a tool call first, then the text. They are the two iterations that
  // the run is expected to have.
  server.play([[{ call: 'read_files', input: { files: [{ path: 'a.txt' }] } }], 'It says hello.'])
  const core = await TarvoCore.create({
    // The constant `service` is declared further down. This works as long as the function is first
    // called after that declaration has run; an earlier call would throw.
    getAutomationService: () => service,
    dataDir,
    homeDir: join(dataDir, '.tarvo'),
    capabilities: { requestToolApproval: async ({ toolName }) => ({ approved: toolName === 'read_files' }) },
  })
  const specs = { dataDir }
  const ownTool = createTool({
    name: 'tell_weather',
    description: 'Tells the weather.',
    inputSchema: { type: 'object' },
    execute: async () => 'Sunny',
  })
  const service = new CronService({
    dbPath: ':memory:',
    specs,
    extraTools: [ownTool],
    runtimeHandlers: createAutomationHandlers({
      core,
      connect: async ({ model }) => ({
        providerId: 'openai-compatible',
        apiKey: 'sk-pretend',
        baseUrl: server.url,
        modelId: model,
      }),
    }),
  })
  onTestFinished(async () => {
    // Users go before what they use: the service runs sessions of the core, and those sessions
    // call the server.
    await service.dispose()
    await core.dispose()
    await server.close()
  })
  const { automation } = core
  await automation.start()
  service.createSchedule({
    name: 'Read',
    prompt: 'What does it say?',
    eventType: AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
    workspaceRoot: project,
    environmentId: 'local',
    modelId: 'pretend-large',
    tools: ['read_files'],
  })
  const event = { eventId: 'e1', eventType: AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, source: 'workspace' }
  const matchedSpecIds = automation.listSpecs().map(({ specId }) => specId)
  expect(automation.ingestEvent(event)).toMatchObject({ duplicate: false, matchedSpecIds, queuedRuns: [{}] })
  // Ingesting an event queues the run and returns at once, so the end of the run has to be awaited
  // by polling.
  await expect.poll(() => automation.listRuns()[0]?.completedAt).toBeTruthy()
  expect(automation.listRuns()[0]).toMatchObject({ status: 'done' })

  const [run] = automation.listRuns()
  expect(run).toMatchObject({ iterations: 2, specId: automation.listSpecs()[0]!.specId })
  expect(await readCronRunReport(run!.runId, specs)).toMatch(/It says hello\.[^]*- read_files \(\d+ms\)\n$/)
  const { messages, tools } = server.requests.find(({ body }) => body.tools)!.body as {
    messages: object
    tools: { function: { name: string } }[]
  }
  // The schedule names `read_files` alone. The tool from `extraTools` reaches the model all the
  // same.
  expect(tools.map((tool) => tool.function.name)).toEqual(['read_files', 'submit_and_exit', 'tell_weather'])
  expect(JSON.stringify(messages)).toMatch(/You run in: Tarvo Cron.*What does it say\?.*Nobody watches/)
  expect(automation.getEvent('e1')).toEqual(automation.listEvents()[0])
})

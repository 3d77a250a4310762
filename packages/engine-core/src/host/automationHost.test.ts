import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { startModelServer } from '../../../../test/support/modelServer/index.ts'
import { CronService, readCronRunReport } from '../automations/index.ts'
import { createAutomationHandlers, TarvoCoreAutomationController } from './automationHost.ts'
import { TarvoCore } from './tarvoCore.ts'

test('a program runs automations with the engine alone', async () => {
  const dataDir = useFolder()
  const project = useFolder()
  const server = await startModelServer()
  writeFileSync(join(project, 'a.txt'), 'hello')
  server.play([[{ call: 'read_files', input: { files: [{ path: 'a.txt' }] } }], 'It says hello.'])
  const core = await TarvoCore.create({
    dataDir,
    homeDir: join(dataDir, '.tarvo'),
    capabilities: { requestToolApproval: async ({ toolName }) => ({ approved: toolName === 'read_files' }) },
  })
  const specs = { dataDir }
  const service = new CronService({
    dbPath: ':memory:',
    specs,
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
    await service.dispose()
    await core.dispose()
    await server.close()
  })
  const automation = new TarvoCoreAutomationController(() => service)
  await automation.start()
  const { scheduleId } = service.createSchedule({
    name: 'Read',
    prompt: 'What does it say?',
    cronPattern: '0 0 1 1 *',
    timezone: 'UTC',
    workspaceRoot: project,
    environmentId: 'local',
    modelId: 'pretend-large',
    tools: ['read_files'],
  })
  service.triggerScheduleNowDetached(scheduleId)
  await expect.poll(() => automation.listRuns()[0]?.completedAt).toBeTruthy()
  expect(automation.listRuns()[0]).toMatchObject({ status: 'done' })

  const [run] = automation.listRuns()
  expect(run).toMatchObject({ iterations: 2, specId: automation.listSpecs()[0]!.specId })
  expect(await readCronRunReport(run!.runId, specs)).toMatch(/It says hello\.[^]*- read_files \(\d+ms\)\n$/)
  const { messages, tools } = server.requests.find(({ body }) => body.tools)!.body as {
    messages: object
    tools: { function: { name: string } }[]
  }
  expect(tools.map((tool) => tool.function.name)).toEqual(['read_files', 'submit_and_exit'])
  expect(JSON.stringify(messages)).toMatch(/You run in: Tarvo Cron.*What does it say\?.*Nobody watches/)
  expect(automation.listEvents()).toEqual([])
})

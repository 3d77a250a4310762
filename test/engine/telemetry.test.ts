/*
 * Runs a long turn with telemetry written to a logger, checks how many reports it leaves and what
 * they contain, then opts out and sends another message. The word walrus is planted in the file,
 * its name, the prompt, the tool inputs and the model's text, so that a leak from any of them
 * shows up. The logger's lines are emptied between the two phases, because the second one expects
 * none.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { TarvoCore } from '@loomdesk/engine-core'
import { GlobalSettingsFile } from '@loomdesk/engine-core/settings'
import { openTelemetry } from '@loomdesk/engine-core/telemetry'
import type { TelemetryEvent } from '@loomdesk/engine-shared'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { type ModelServer, startModelServer } from '../support/modelServer/index.ts'

let folder: string
let dataDir: string
let server: ModelServer

beforeEach(async () => {
  folder = useFolder()
  dataDir = join(folder, 'data')
  server = await startModelServer()
})

afterEach(() => server.close())

test('a long turn leaves few reports and none of its words, and none at all once the person refuses them', async () => {
  writeFileSync(join(folder, 'walrus.txt'), 'walrus')
  // This reply comes in 2,000 pieces. With a limit of 100 reports, the test fails if each piece
  // leads to one.
  const words = Array.from({ length: 2_000 }, () => 'walrus ')
  const read = { call: 'read_files', input: { files: [{ path: 'walrus.txt' }] } }
  const search = { call: 'search_codebase', input: { queries: ['walrus'] } }
  // The first four replies make up the long turn, and the last is kept for the message sent after
  // the opt-out.
  server.play([[read], [search], [{ call: 'run_commands', input: { commands: ['echo walrus'] } }], words, 'Bye.'])
  const lines: [string, Record<string, unknown> | undefined][] = []
  const write = (message: string, metadata?: Record<string, unknown>) => void lines.push([message, metadata])
  const logger = { debug: () => {}, log: write, error: write }
  // The stack is disposed of when the test body ends, which is before afterEach runs, so the core
  // is gone by the time the server closes.
  await using cleanup = new AsyncDisposableStack()
  const core = await TarvoCore.create({ dataDir, telemetry: openTelemetry({ dataDir, logger }) })
  cleanup.defer(() => core.dispose())

  const config = {
    providerId: 'openai-compatible',
    apiKey: 'sk-pretend',
    baseUrl: server.url,
    modelId: 'pretend-large',
  }
  const prompt = 'Where is @walrus.txt?'
  const { sessionId, result } = await core.start({ config: { ...config, cwd: folder }, prompt, interactive: true })
  expect(result?.toolCalls.map(({ error }) => error)).toStrictEqual([undefined, undefined, undefined])
  // Taking the lines out with splice leaves the array empty, so the last check sees only what was
  // written later.
  const reports = lines.splice(0).filter(([message]) => message === 'telemetry.event')
  expect(reports.map(([, metadata]) => metadata?.event)).toEqual(
    expect.arrayContaining([
      'session.started',
      'task.created',
      'mention.used',
      'agent.run-started',
      'agent.run-finished',
    ]),
  )
  expect(reports.length).toBeLessThan(100)
  expect(JSON.stringify(reports)).not.toMatch(/walrus|Where is/)

  const captured: TelemetryEvent[] = []
  const settings = new GlobalSettingsFile(join(dataDir, 'global-settings.json'), {
    telemetry: { capture: (event) => void captured.push(event) },
  })
  settings.change((current) => ({ ...current, telemetryOptOut: true, disabledTools: ['glob'] }))
  // Opting out again changes nothing, and the single captured event shows that only the step from
  // in to out is reported. The disabled tools must survive it as well.
  settings.change((current) => ({ ...current, telemetryOptOut: true }))
  expect(captured).toMatchObject([{ event: 'telemetry.opted_out', isRequired: true }])
  expect(settings.read()).toStrictEqual({ telemetryOptOut: true, disabledTools: ['glob'] })
  // The core was created before the opt-out and is not restarted, so the refusal has to take
  // effect in a running program.
  await core.send({ sessionId, prompt: 'Bye' })
  expect(lines.filter(([message]) => message.startsWith('telemetry'))).toStrictEqual([])
})

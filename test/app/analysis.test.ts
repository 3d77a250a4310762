/*
 * Runs the whole application against a scripted model that writes a file with a type error, waits
 * until the compiler's complaint turns up in its conversation, and then corrects the file. The
 * test then looks at the file on disk and at the processes started for the project folder, before
 * and after the application is killed.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { type Answer, startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('an agent mends a type error before anybody else sees it, and no compiler outlives the application', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // Shared by all the answers below: once the correction is sent, the next request ends the turn.
  let isMended = false
  const goOn: Answer = ({ turns }) => {
    if (isMended) return 'Done.'
    // On a busy machine, the compiler takes its time. An agent that repeats the same call for so long would be stopped.
    const isTold = turns.some(({ text }) => text.includes('price.ts:1:14 - error TS2322'))
    // The number of turns grows with each request, so the command differs every time and does not
    // count as a repeated call.
    if (!isTold) return { call: 'run_commands', input: { commands: [`sleep 1; echo ${turns.length}`] } }
    isMended = true
    return { call: 'editor', input: { path: 'price.ts', old_text: '"12"', new_text: '12' } }
  }
  // Column 14 of the expected error is where the name price begins, after the 13 characters of
  // "export const ".
  const write = { call: 'editor', input: { path: 'price.ts', new_text: 'export const price: number = "12"\n' } }
  // Each waiting answer costs at least a second, so 60 of them give the compiler about a minute to
  // report.
  server.play([write, ...Array.from({ length: 60 }, () => goOn)])

  const computer = new Computer()
  computer.useStandInBrowser()
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  writeFileSync(join(projectPath, 'tsconfig.json'), '{}')
  const application = await computer.start()
  await connectModels(application, server.url)
  const session = { projectPath, environmentId: 'local', mode: 'yolo' } as const
  const { id: sessionId } = await ask(application, 'session:create', session)
  await ask(application, 'session:send', { sessionId, text: 'Add a price' })
  await vi.waitUntil(async () => (await ask(application, 'session:readTurns', { sessionId })).length > 0, 120_000)
  expect(readFileSync(join(projectPath, 'price.ts'), 'utf8')).toBe('export const price: number = 12\n')

  // Shows that the search does find the compiler while the application lives. Without this, the
  // empty list at the end would prove nothing.
  expect(computer.listProcesses(`--cwd ${projectPath}`)).toHaveLength(1)
  await application.kill()
  // Polled because the process may need a moment to end after the application has.
  await expect.poll(() => computer.listProcesses(`--cwd ${projectPath}`)).toEqual([])
})

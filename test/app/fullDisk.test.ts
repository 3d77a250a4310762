import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { SmallDisk } from '../support/smallDisk.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('with a full home, an agent can be stopped, and conversations can be read after a new start', async (run) => {
  const computer = new Computer(run)
  const disk = SmallDisk.mount(computer.folder, 200) ?? run.skip('This process may not mount a disk.')
  run.onTestFinished(() => disk.unmount())
  const server = await startModelServer()
  run.onTestFinished(() => server.close())
  server.play([[{ pace: 20 }, 'I write and write. '.repeat(500)]])

  // A real one throws files away now and then, and what it leaves free would be enough for a message.
  computer.useStandInBrowser()
  const first = await computer.start()
  await connectModels(first, server.url, 'sk-pretend')
  const projectPath = join(computer.folder, 'project')
  mkdirSync(projectPath)
  const { id: sessionId } = await ask(first, 'session:create', { projectPath, environmentId: 'local' })
  const message = { sessionId, text: 'Write' }
  await ask(first, 'session:send', message)
  await vi.waitUntil(() => server.requests.some(({ body }) => body.tools), 60_000)

  disk.fill()
  await expect(ask(first, 'session:stop', { sessionId })).rejects.toThrow('ENOSPC')
  await expect(server.requests.find(({ body }) => body.tools)?.ended).resolves.toBe('broken')
  await expect(ask(first, 'session:send', message)).rejects.toThrow('ENOSPC')
  await first.kill()

  computer.browser = undefined
  const second = await computer.start()
  const conversation = expect.arrayContaining([expect.objectContaining({ role: 'user' })])
  expect(await ask(second, 'session:readMessages', { sessionId })).toEqual(conversation)

  // What ends well leaves nothing behind that could be used again.
  disk.free()
  await ask(second, 'session:archive', { sessionId, archived: true })
  const folder = join(computer.dataDir, 'sessions', sessionId)
  const packed = readdirSync(folder)
  expect(packed).toContain(`${sessionId}.messages.json.gz`)
  second.process.kill('SIGTERM')
  await second.ended()
  disk.fill()
  const third = await computer.start()
  expect(await ask(third, 'session:readMessages', { sessionId })).toEqual(conversation)
  expect(await ask(third, 'session:search', { sessionId, query: 'write' })).toHaveLength(1)
  const { contentBase64 } = await ask(third, 'session:export', { sessionId, format: 'json' })
  expect(Buffer.from(contentBase64, 'base64').toString()).toContain('"Write"')
  expect(readdirSync(folder)).toEqual(packed)
})

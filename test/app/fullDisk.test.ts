/*
 * Runs the application on a small disk of its own and fills that disk at chosen moments. Three
 * starts share one session: the first is killed while its agent writes, the second archives the
 * conversation once there is room, and the third has to read, search and export the archive with
 * no room left. Writing calls must then say that the disk is full, and work again as soon as it is
 * freed.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type Application, Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { SmallDisk } from '../support/smallDisk.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('with a full home, an agent can be stopped, and conversations can be read after a new start', async (run) => {
  const computer = new Computer(run)
  // Where no disk can be mounted, the test is skipped before anything has been started.
  const disk = SmallDisk.mount(computer.folder, 200) ?? run.skip('This process may not mount a disk.')
  run.onTestFinished(() => disk.unmount())
  const server = await startModelServer()
  run.onTestFinished(() => server.close())
  // 500 times 19 characters are 9500, sent at a slow pace, so the agent is still in the middle of
  // its answer when the disk fills up.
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
  // Other requests may reach the server too, so the one with tools counts as the agent's. The disk
  // must not be filled before it has begun.
  await vi.waitUntil(() => server.requests.some(({ body }) => body.tools), 60_000)
  await readSubjects(first, sessionId)

  disk.fill()
  // The stop can't be written down and so is rejected, but the agent has to end all the same: its
  // request must break off instead of running to the end of the answer.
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
  // Taken while there is still room. The same names must be found after the reads on the full
  // disk, which shows that reading the archive neither unpacks it there nor leaves anything beside
  // it.
  const packed = readdirSync(folder)
  expect(packed).toContain(`${sessionId}.messages.json.gz`)
  second.process.kill('SIGTERM')
  await second.ended()
  disk.fill()
  const third = await computer.start()
  expect(await ask(third, 'session:readMessages', { sessionId })).toEqual(conversation)
  // The message says “Write” and the query “write”, so the search has to ignore case in the
  // archive as well.
  expect(await ask(third, 'session:search', { sessionId, query: 'write' })).not.toEqual([])
  const { contentBase64 } = await ask(third, 'session:export', { sessionId, format: 'json' })
  expect(Buffer.from(contentBase64, 'base64').toString()).toContain('"Write"')
  expect(readdirSync(folder)).toEqual(packed)
  await readSubjects(third, sessionId)
  // Half a copy of a database would keep the last room from everybody else.
  await expect.poll(() => readdirSync(computer.dataDir).filter((name) => name.endsWith('.new'))).toEqual([])

  const project = { organizationId: 'local', title: 'Shop', idea: '', repoPath: projectPath }
  // This call answers with an error value, while the job and the workflow below reject. Each way
  // of failing needs its own kind of check.
  expect(await ask(third, 'project:create', project)).toEqual({ ok: false, error: 'disk_full' })
  const job = { sessionId, name: 'a', command: 'true', kind: 'local', completionMode: 'pending' } as const
  await expect(ask(third, 'backgroundJob:start', job)).rejects.toThrow('ENOSPC')
  const workflow = { id: 'a', version: 1, name: 'A', profileId: 'session', modelId: 'session' }
  const steps = [{ id: 'a', kind: 'inspect', objective: 'Look', maxIterations: 1 } as const]
  await expect(ask(third, 'workflow:save', { ...workflow, steps })).rejects.toThrow('ENOSPC')
  disk.free()
  expect(await ask(third, 'project:create', project)).toMatchObject({ ok: true })
  expect(await ask(third, 'workflow:save', { ...workflow, steps })).toHaveLength(1)
  // The job that was refused for want of room must not have left an entry behind.
  expect(await ask(third, 'backgroundJob:list', { sessionId })).toEqual([])
})

/** Fails where anything that people can look at needs room on the disk. */
async function readSubjects(application: Application, sessionId: string): Promise<void> {
  // Looks into the answer, because a project call can report a failure without rejecting. The
  // calls below fail the test by rejecting.
  expect(await ask(application, 'project:list', { organizationId: 'local' })).toMatchObject({ ok: true })
  await Promise.all([
    ask(application, 'artifacts:list', { sessionId }),
    ask(application, 'backgroundJob:list', { sessionId }),
    ask(application, 'designs:list', { sessionId }),
    ask(application, 'documents:list', { sessionId }),
    ask(application, 'memory:list', { sessionId }),
    ask(application, 'monitor:list', { sessionId }),
    ask(application, 'ollama:catalog'),
    ask(application, 'profile:list', { sessionId }),
    ask(application, 'scheduler:list', {}),
    ask(application, 'session:planGet', { sessionId }),
    ask(application, 'vault:status'),
    ask(application, 'workflow:list'),
  ])
}

/*
 * It writes a data folder by hand, starts the application on it twice with a kill in between, and
 * checks that the kept session reads the same each time. Beside that session lie two whose
 * deletion had been decided but not carried out. Once their deletion records are gone, the test
 * looks at the disk for what was removed and what stayed.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type Application, Computer } from '../support/application.ts'
import { createRepository } from '../support/repository.ts'
import { ask } from './ask.ts'

const PICTURE = 'iVBORw0KGgo='

test('the data folder of an older version opens whole, and only what was to go is gone, also after a kill', async () => {
  const computer = new Computer()
  computer.useStandInBrowser()
  const projectPath = join(computer.folder, 'project')
  const { git } = createRepository(projectPath)
  // Both are real worktrees of the repository, so removing one involves git as well as a folder.
  const copies = {
    gone: join(computer.dataDir, 'worktrees', 'gone'),
    left: join(computer.dataDir, 'worktrees', 'left'),
  }
  for (const [name, path] of Object.entries(copies)) git('worktree', 'add', '-b', name, path)
  // The kept session and the two deletions share these fields, and so belong to the same project.
  const place = { projectPath, workspaceRoot: projectPath, role: 'chat' }
  const write = (name: string, value: unknown) => {
    const path = join(computer.dataDir, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, JSON.stringify(value))
  }
  const session = {
    id: 'kept',
    kind: 'session',
    title: 'Release',
    titleIsDefault: false,
    environmentId: 'local',
    ...place,
  }
  const rest = { state: 'idle', pendingApproval: false, spentUsd: 0, updatedAt: 1, workspaceIsolation: 'shared' }
  // The mode is stored as auto, but checkSession expects semi: after opening, the plan must not go
  // on by itself, while its limit and goal are kept.
  const planAuto = { mode: 'auto', maxCycles: 7, goal: { condition: 'It is released.' } }
  write('sessions.json', { version: 1, sessions: [{ ...session, ...rest, workspaceRoots: [], planAuto }] })
  const agent = {
    taskId: 't',
    parentSessionId: 'kept',
    delegatedSessionId: 'kept__t',
    type: 'agent',
    title: 'Reviewer',
  }
  write('tasks.json', [{ ...agent, status: 'completed', startedAt: 1, endedAt: 2 }])
  // The same picture is stored in three shapes: as an image_url, as a data URL in source, and as
  // bare data with a mimeType. checkSession expects one common shape for the three.
  write('sessions/kept/kept.messages.json', [
    { role: 'user', content: [{ type: 'image_url', image_url: { url: `data:image/png;base64,${PICTURE}` } }] },
    { role: 'assistant', content: [{ type: 'tool_use', id: '1', name: 'look', input: {} }] },
    {
      role: 'user',
      content: [
        {
          type: 'tool_result',
          tool_use_id: '1',
          content: [
            { type: 'image', source: `data:image/png;base64,${PICTURE}` },
            { type: 'image', data: PICTURE, mimeType: 'image/png' },
          ],
        },
      ],
    },
  ])
  // The two differ in removeWorktree alone, so the copy called gone has to vanish and the one
  // called left has to stay, though both sessions are deleted.
  for (const [sessionId, removeWorktree] of [
    ['gone', true],
    ['left', false],
  ] as const) {
    const target = { ...place, sessionId, worktreePath: copies[sessionId], removeWorktree }
    write(`session-deletions/${sessionId}.json`, { version: 1, phase: 'committed', target })
    write(`sessions/${sessionId}/${sessionId}.messages.json`, [])
    write(`plans/${sessionId}.json`, { revisions: [] })
  }

  const first = await computer.start()
  await checkSession(first)
  // The kill leaves no chance to tidy up, so whatever the first start had converted or deleted by
  // then must be fit for the second one to open.
  await first.kill()
  const second = await computer.start()
  await checkSession(second)
  // Deletion goes on after the start. An empty folder of records is the sign that it has ended,
  // and the disk is checked only then.
  await vi.waitUntil(() => readdirSync(join(computer.dataDir, 'session-deletions')).length === 0, 60_000)
  expect([existsSync(copies.gone), existsSync(copies.left)]).toEqual([false, true])
  expect(readdirSync(join(computer.dataDir, 'sessions'))).toEqual(['kept'])
  expect(readdirSync(join(computer.dataDir, 'plans'))).toEqual([])
})

async function checkSession(application: Application): Promise<void> {
  const sessionId = 'kept'
  // The list must hold the kept session alone, even while the files of the other two may still be
  // there.
  expect((await ask(application, 'session:list')).map(({ id }) => id)).toEqual([sessionId])
  const { auto } = await ask(application, 'session:planGet', { sessionId })
  expect(auto).toMatchObject({ mode: 'semi', maxCycles: 7, goal: { condition: 'It is released.' } })
  expect(await ask(application, 'task:list', { sessionId })).toMatchObject([{ title: 'Reviewer', status: 'completed' }])
  const { messages } = await ask(application, 'session:snapshot', { sessionId })
  const image = { type: 'image', data: PICTURE, mediaType: 'image/png' }
  // The empty object accepts whatever the middle message holds, but the array must still have
  // exactly three messages. The last one carries both pictures inside its tool result.
  expect(messages).toMatchObject([{ content: [image] }, {}, { content: [{ content: [image, image] }] }])
}

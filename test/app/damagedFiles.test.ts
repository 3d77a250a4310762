/*
 * Puts text that the application cannot use into many of its data files before it first starts,
 * then checks that it still answers a message, names those files in its log and keeps their text.
 * The same list serves to write the damage and to read the fates. The second test puts a folder
 * where a file belongs, and there expects the start to fail with a reason.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

/**
 * Keep this in alphabetical order: the paths built from it are compared with a sorted list at the
 * end of the test.
 */
const files = [
  'confirmations.json',
  'flowboard-project-locks/p1.deletion.json',
  'linked-folders.json',
  'metrics.json',
  'monitors.json',
  'ollama-catalog.json',
  'ollama-pulls.json',
  'ollama-sources.json',
  'plan-sync-queue.json',
  'session-mailbox.json',
  'tasks.json',
  'usage-limits.json',
  'workflows.json',
  'worktree-creations/copy.json',
]

test.for([
  { name: 'cut in half', text: '{"version":1,"items":[{"id":"a","na' },
  { name: 'of a later version', text: '{"version":99,"future":{"kind":"unknown"}}' },
])('with every file $name, the application works, names them and keeps them', async ({ text }) => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  server.play(['Here I am.'])
  const computer = new Computer()
  computer.useStandInBrowser()
  for (const file of files) {
    const path = join(computer.dataDir, file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const projectPath = join(computer.folder, 'shop')
  // Would leave a file "ran" in the project if it were run when the message is sent. With these
  // files damaged, it must not be.
  const hook = join(projectPath, '.tarvo', 'hooks', 'prompt_submit.sh')
  mkdirSync(dirname(hook), { recursive: true })
  writeFileSync(hook, 'touch ran')
  const application = await computer.start()
  await connectModels(application, server.url)
  const session = { projectPath, environmentId: 'local', mode: 'yolo' } as const
  const { id: sessionId } = await ask(application, 'session:create', session)
  await ask(application, 'session:send', { sessionId, text: 'Are you there?' })
  await expect
    .poll(async () => JSON.stringify(await ask(application, 'session:readMessages', { sessionId })))
    .toContain('Here I am.')
  expect(existsSync(join(projectPath, 'ran'))).toBe(false)
  await ask(application, 'session:delete', { sessionId })
  await ask(application, 'usage:report')
  // Each says so itself when a newer version has written its file.
  await Promise.allSettled([
    ask(application, 'documents:linkedFolders', { projectId: 'p' }),
    ask(application, 'ollama:catalog'),
    ask(application, 'ollama:sources'),
    ask(application, 'workflow:list'),
  ])

  // The exact text has to be found in the file itself or in the copy beside it. A file that was
  // written anew without such a copy is "lost".
  const readFates = () => {
    const log = computer.readLog()
    return files.map((file) => {
      const path = join(computer.dataDir, file)
      const isKept = [path, `${path}.corrupt-0`].some((copy) => existsSync(copy) && readFileSync(copy, 'utf8') === text)
      return `${file}: ${isKept ? 'kept' : 'lost'}${log.includes(file) ? ' and named' : ''}`
    })
  }
  await expect.poll(readFates).toEqual(files.map((file) => `${file}: kept and named`))
  // Files that stayed where they were are not expected in the setting, only those that have a
  // copy.
  const movedAside = files.map((file) => join(computer.dataDir, `${file}.corrupt-0`)).filter((path) => existsSync(path))
  await expect
    .poll(async () => ((await ask(application, 'config:get', { key: 'support.damagedFiles' })) as string[]).toSorted())
    .toEqual(movedAside)
})

test('where it cannot start, the application says why, also in its log, and leaves the file as it is', async () => {
  const computer = new Computer()
  computer.useStandInBrowser()
  const file = join(computer.dataDir, 'sessions.json')
  // A folder of this name exists but cannot be read as a file.
  mkdirSync(file)
  const application = computer.launch()
  expect(await application.ended()).toBe(1)
  for (const text of [application.output, computer.readLog()]) expect(text).toContain(file)
  expect(existsSync(file)).toBe(true)
})

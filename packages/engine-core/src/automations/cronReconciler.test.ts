/*
 * Runs the reconciler, the watcher and the service that joins them, mostly on real files in a
 * folder of the test's own and a SQLite store in memory. Most tests follow one path: write or
 * remove a file, await `reconcileAll`, then read from the store what has become of the automation.
 * A file counts only once a pass has read it, so each change needs its own pass before it can be
 * checked. The watcher is tested apart from files, with fake timers and a reconciler that only
 * counts calls.
 */
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import type { FolderChanges } from '../workspace-index/watchedFolders.ts'
import { CronReconciler, CronService, CronWatcher, resolveCronSpecsDir, SqliteCronStore } from './index.ts'
import { splitFrontmatter } from './specFile.ts'

// With `spy`, the module keeps its real functions, so `readdir` reads the disk except where a test
// replaces a single call.
vi.mock('node:fs/promises', { spy: true })

/**
 * Fires at 09:00 from Monday to Friday. It names no title, so the title comes from the file name,
 * and it has no `---` lines, so that tests can add fields before they close the head.
 */
const HEAD = 'cronPattern: 0 9 * * 1-5\nworkspaceRoot: /repo'

const nobody = () => Promise.reject(new Error('Nothing is due.'))

/**
 * The reconciler has no default project here, so each file has to name its `workspaceRoot`.
 */
function openFiles() {
  const dataDir = useFolder()
  const store = new SqliteCronStore({ dbPath: ':memory:' })
  onTestFinished(() => store.close())
  const reconciler = new CronReconciler({ store, specs: { dataDir } })
  const write = (name: string, text: string) => {
    const path = join(reconciler.dir, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const remove = (name: string) => rmSync(join(reconciler.dir, name), { recursive: true })
  const list = () => store.listSpecs().map(({ title, enabled, parseStatus }) => [title, enabled, parseStatus])
  return { dataDir, store, reconciler, write, remove, list }
}

test.each([
  ['a head', '---\r\nname: a\r\n---\r\nText\r\n', { frontmatter: 'name: a', body: 'Text\n' }],
  ['a head alone', '---\nname: a\n---', { frontmatter: 'name: a', body: '' }],
  ['four hyphens', '---\nname: a\n----\nText', { frontmatter: 'name: a', body: '-\nText' }],
  ['no end of the head', '---\n---\nText', { body: '---\n---\nText' }],
  ['a first line that says more', '--- a\n---\r\n', { body: '--- a\n---\r\n' }],
])('a file with %s is split', (_, raw, parts) => {
  // Line ends become `\n` only where a head was found; otherwise the whole text comes back
  // untouched as the body. The closing mark takes just three hyphens, so a fourth one begins the
  // body.
  expect(splitFrontmatter(raw)).toEqual(parts)
})

test('the files of a folder are its automations', async () => {
  const { dataDir, store, reconciler, write, remove, list } = openFiles()
  await reconciler.reconcileAll()
  write('ci/builds.md', `---\nname: Failed builds\n${HEAD}\ntools: read_files, run_commands\n---\nLook through them.\n`)
  write('broken.md', `---\n${HEAD}\ncronPatern: x\n---\n`)
  // Without quotes, YAML reads the leading `*` as an alias, so the head fails before the pattern
  // is looked at.
  write('bare.md', `---\nworkspaceRoot: /repo\ncronPattern: */5 * * * *\n---\n`)
  write('unheard.md', `---\nworkspaceRoot: /repo\neventType: git.head.change\n---\nLook.`)
  write('silent.md', `---\n${HEAD}\n---\n`)
  // Each field is within its range, yet 31 February never comes. Only the search for the next time
  // finds that out.
  write('never.md', `---\nworkspaceRoot: /repo\ncronPattern: 0 0 31 2 *\n---\nLook.`)
  // None of these may show up below: one is no `.md` file, and `reports` folders are passed over
  // at either depth.
  for (const name of ['notes.txt', 'reports/run.md', 'ci/reports/run.md']) write(name, `---\n${HEAD}\n---\n`)
  await reconciler.reconcileAll()
  expect(new Set(list())).toEqual(
    new Set([
      ['Failed builds', true, 'valid'],
      ['broken', true, 'invalid'],
      ['unheard', true, 'invalid'],
      ['silent', true, 'invalid'],
      ['bare', true, 'invalid'],
      ['never', true, 'invalid'],
    ]),
  )
  const [builds] = store.listSpecs({ parseStatus: 'valid' })
  expect(builds).toMatchObject({
    prompt: 'Look through them.',
    sourcePath: 'automations/ci/builds.md',
    environmentId: 'local',
    tools: ['read_files', 'run_commands'],
    nextRunAt: expect.stringMatching('T'),
  })
  expect(store.listSpecs({ parseStatus: 'invalid' }).map(({ problem }) => problem)).toEqual(
    expect.arrayContaining([
      'unknown field(s): cronPatern',
      expect.stringContaining('in quotes'),
      expect.stringContaining('Unknown automation event type'),
      expect.stringContaining('No cron occurrence'),
    ]),
  )
  expect(store.enqueueHubScheduleRun(store.listSpecs({ parseStatus: 'invalid' })[0]!.externalId)).toBe(undefined)

  const hub = store.createHubSchedule({ name: 'Mine', cronPattern: '0 9 * * *', workspaceRoot: '/repo' })
  remove('ci')
  // This reconciler looks after another folder, so its paths have another prefix. It must leave
  // the missing `ci/builds.md` alone, which is why two valid automations remain: that one and
  // `hub`.
  await new CronReconciler({ store, specs: { dataDir, scope: 'workspace', workspaceRoot: '/repo' } }).reconcileAll()
  expect(store.listSpecs({ parseStatus: 'valid' })).toHaveLength(2)
  // The reconciler of the folder itself removes the automation, but not `hub`, whose path lies
  // outside its prefix.
  await reconciler.reconcileAll()
  expect(store.listSpecs({ parseStatus: 'valid' })).toEqual([hub])
})

test('a pause of an automation from a file holds, any other change until the file says something new', async () => {
  const { store, reconciler, write, remove } = openFiles()
  const text = `---\n${HEAD}\n---\nOne`
  write('a.md', text)
  await reconciler.reconcileAll()
  const [{ externalId: id, specId } = { externalId: '', specId: '' }] = store.listSpecs()
  const look = async () => {
    await reconciler.reconcileAll()
    return store.getSchedule(id)
  }

  store.updateHubSchedule(id, { enabled: false, prompt: 'Two' })
  // The hash of the file is still the stored one, so the pass returns before it parses anything
  // and the changes hold.
  expect(await look()).toMatchObject({ enabled: false, prompt: 'Two' })
  // An editor empties the file before it writes it, and `git pull` may take it away for a moment.
  write('a.md', '')
  expect(await look()).toMatchObject({ prompt: 'Two' })
  remove('a.md')
  expect(await look()).toBe(undefined)
  write('a.md', text)
  // The text matches the hash kept with the removed record, so that record is restored, with its
  // pause and its changed prompt, instead of being read anew.
  expect(await look()).toMatchObject({ specId, enabled: false, prompt: 'Two' })

  store.updateHubSchedule(id, { webhookTokenHash: 'abc' })
  write('a.md', text.replace('One', 'Three'))
  // New text replaces the prompt, but the pause holds, and the token hash is carried over from the
  // stored metadata.
  expect(await look()).toMatchObject({ enabled: false, prompt: 'Three', metadata: { webhookTokenHash: 'abc' } })
  store.updateHubSchedule(id, { enabled: true })
  expect(await look()).toMatchObject({ enabled: true })
  store.deleteHubSchedule(id)
  // The file is still there. Since a person removed the automation, and not the loss of its file,
  // unchanged text does not bring it back.
  expect(await look()).toBe(undefined)
  write('a.md', text)
  // Only the last hash counts. That was the one of "Three", so the old text is news again and
  // revives the same record.
  expect(await look()).toMatchObject({ specId, prompt: 'One', enabled: true })
})

test('others hear of each automation that its file has changed', async () => {
  const { dataDir, store, write, remove } = openFiles()
  const heard: string[] = []
  const reconciler = new CronReconciler({
    store,
    specs: { dataDir },
    // The title can be looked up even for a delete, as a removed record stays in the store.
    onSpecChanged: ({ operation, scheduleId }) =>
      heard.push(`${operation} ${store.getSpecByExternalId(scheduleId)?.title}`),
  })
  for (const name of ['a', 'b']) write(`${name}.md`, `---\n${HEAD}\n---\nOne`)
  await reconciler.reconcileAll()
  write('a.md', `---\n${HEAD}\n---\nTwo`)
  await reconciler.reconcileAll()
  write('a.md', `---\n${HEAD}\ncolour: red\n---\nTwo`)
  await reconciler.reconcileAll()
  // An invalid file is parsed and refused again in each pass. Nobody hears of it, because no shown
  // field differs.
  await reconciler.reconcileAll()
  remove('b.md')
  await reconciler.reconcileAll()
  // The order in which the two files are found is left open, so the first two entries are sorted
  // and taken out before the rest is compared in order.
  expect(heard.splice(0, 2).toSorted()).toEqual(['create a', 'create b'])
  expect(heard).toEqual(['update a', 'update a', 'delete b'])
})

test('missed fires and problems are still known after a start that finds the files as they were', async () => {
  const { store, reconciler, write, remove } = openFiles()
  write('a.md', `---\n${HEAD}\n---\nOne`)
  await reconciler.reconcileAll()
  const [{ specId, nextRunAt = '' } = { specId: '' }] = store.listSpecs()
  // The advance takes effect only if the second argument equals the stored next time, hence the
  // value just read.
  store.advanceSchedule(specId, nextRunAt, { nextRunAt: '2026-01-01T08:00:00.000Z', fires: [] })
  // Only the time of the file changes. The contents decide, so the next time must not be computed
  // afresh, or the missed fire would be lost.
  utimesSync(join(reconciler.dir, 'a.md'), new Date(), new Date())
  await reconciler.reconcileAll()
  expect(store.getSpec(specId)?.nextRunAt).toBe('2026-01-01T08:00:00.000Z')

  // A time zone that this machine does not know any more.
  vi.spyOn(store, 'nextRunAtWithin').mockImplementation(() => {
    throw new Error('Invalid time zone')
  })
  store.advanceSchedule(specId, '2026-01-01T08:00:00.000Z', { problem: 'Invalid time zone', fires: [] })
  await reconciler.reconcileAll()
  expect(store.getSpec(specId)?.problem).toBe('Invalid time zone')
  remove('a.md')
  await reconciler.reconcileAll()
  write('a.md', `---\n${HEAD}\n---\nOne`)
  await reconciler.reconcileAll()
  // The record is restored before its next time is computed, so a failure there leaves it listed
  // with the reason.
  expect(store.getSpec(specId)).toMatchObject({ removed: false, problem: 'Invalid time zone' })
})

test('a folder that cannot be read takes no automation away', async () => {
  const { reconciler, write, remove, list } = openFiles()
  write('ci/a.md', `---\n${HEAD}\n---\nOne`)
  await reconciler.reconcileAll()
  remove('ci')
  // The first folder read in the next pass is the top one, so all paths below it count as
  // unreadable rather than gone. The pass after that reads the disk again and removes the
  // automation.
  vi.mocked(readdir).mockRejectedValueOnce(Object.assign(new Error('no access'), { code: 'EACCES' }))
  await reconciler.reconcileAll()
  expect(list()).toEqual([['a', true, 'valid']])
  await reconciler.reconcileAll()
  expect(list()).toEqual([])
})

test('the watch waits until nothing more changes, passes over reports, and outlives a failure', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const listeners: ((changes: FolderChanges) => void)[] = []
  const tell = (changes: FolderChanges) => listeners[0]?.(changes)
  const reconcileAll = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('busy')).mockResolvedValue()
  const heard: unknown[] = []
  const watcher = new CronWatcher({
    reconciler: { dir: useFolder(), reconcileAll },
    watchFolder(_, listener) {
      listeners.push(listener)
      return () => heard.push('closed')
    },
    debounceMs: 100,
    onReconciled: () => heard.push('reconciled'),
    onError: (error) => heard.push(String(error)),
  })
  watcher.start()
  tell('rescan')
  await vi.advanceTimersByTimeAsync(99)
  // Starts the wait again at 99 ms, so nothing has run at 198 ms and the first run comes at 199
  // ms.
  tell([{ path: 'a.md', kind: 'changed' }])
  await vi.advanceTimersByTimeAsync(99)
  expect(reconcileAll).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  // Had the report set off a run, "reconciled" would be heard twice below.
  tell([{ path: 'reports/crun_1.md', kind: 'added' }])
  await vi.advanceTimersByTimeAsync(100)
  tell([{ path: 'b.md', kind: 'added' }])
  await vi.advanceTimersByTimeAsync(100)
  watcher.stop()
  expect(heard).toEqual(['Error: busy', 'reconciled', 'closed'])
})

function resolveForProject(workspaceRoot: string): string {
  return resolveCronSpecsDir({ dataDir: '/data', scope: 'workspace', workspaceRoot })
}

test('no project holds automations, and each has a folder of its own for them', () => {
  expect(resolveCronSpecsDir({ dataDir: '/data' })).toBe(join('/data', 'automations'))
  expect(resolveCronSpecsDir({ dataDir: '/data', scope: 'workspace', cronSpecsDir: ' /mine ' })).toBe('/mine')
  // The dots stand for the separator of either platform. The digits keep apart projects whose last
  // folder has the same name.
  expect(resolveForProject(' /work/My App ')).toMatch(/^.data.project-automations.my-app-[\da-f]{16}$/)
  expect(resolveForProject('/work/My App')).not.toBe(resolveForProject('/other/My App'))
  expect(() => resolveForProject(' ')).toThrow('workspaceRoot is required for workspace cron scope')
})

test('a program may end while the files are still being read', async () => {
  const { dataDir, write } = openFiles()
  write('builds.md', `---\n${HEAD}\n---\nLook.\n`)
  const runtimeHandlers = { startSession: nobody, runPrompt: nobody, endSession: nobody }
  const service = new CronService({ dbPath: ':memory:', specs: { dataDir }, runtimeHandlers })
  // Not awaited, so that `dispose` comes while the start is under way. The start must then
  // resolve, not fail.
  const started = service.start()
  await service.dispose()
  await expect(started).resolves.toBeUndefined()
})

test('automations that could not start can be started again', async () => {
  const { dataDir, write } = openFiles()
  write('builds.md', `---\n${HEAD}\n---\nLook.\n`)
  const watched: string[] = []
  const service = new CronService({
    dbPath: ':memory:',
    specs: { dataDir },
    runtimeHandlers: { startSession: nobody, runPrompt: nobody, endSession: nobody },
    // Called for the new file, and so in the first start alone.
    onSpecChanged() {
      // By this time the pass has stored the automation, so the second start finds no difference
      // to tell and gets past this point.
      throw new Error('The window has gone.')
    },
    watchFolder(folder) {
      watched.push(folder)
      return () => {}
    },
  })
  onTestFinished(() => service.dispose())
  await expect(service.start()).rejects.toThrow('The window has gone.')
  // The watch begins only after the first pass has succeeded, so a failed start leaves none behind
  // and the next one opens exactly one.
  expect(watched).toEqual([])
  await service.start()
  expect(watched).toHaveLength(1)
})

/*
 * These tests run the profile channels and the agent list against real files on disk. Each one
 * opens a world with seeded profile files, acts through the helpers that openWorld returns, and
 * then looks at what the files, the folder listings or listAgents say. Files on both sides matter:
 * the folder "own" holds the person's profiles and the folder "project" those of the workspace.
 * Many assertions compare whole texts or whole folder listings, so a stray file or a changed line
 * end fails them.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ProfileDraft } from '@loomdesk/ipc/areas/profile'
import { expect, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openProfiles } from './index.ts'

/** Profiles with these files, and a session in a project. Paths begin with "own/" or "project/". */
function openWorld(files: Record<string, string> = {}) {
  const base = openTestBase({ settings: { language: 'es' } })
  const project = join(base.root, 'project')
  const folders = { own: join(base.dataDir, 'agents'), project: join(project, '.tarvo', 'agents') }
  // The slice keeps the slash, which join folds away: "own/a.yml" gives "/a.yml" and ends as a.yml
  // inside the own folder. A name with any other prefix lands in the project folder.
  const toPath = (name: string) =>
    join(name.startsWith('own/') ? folders.own : folders.project, name.slice(name.indexOf('/')))
  // The files are written before openProfiles runs, so a test finds them in place from the start.
  // Without files, this helper creates neither folder.
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(toPath(name)), { recursive: true })
    writeFileSync(toPath(name), text)
  }
  // The session store answers with this one record whatever id it is asked for, so the "s" that
  // the helpers send is arbitrary. Its workspaceRoot is what ties the session to the project
  // folder above.
  const record = { environmentId: 'local', workspaceRoot: project }
  const profiles = openProfiles({
    ...base,
    sessions: { store: { requireRecord: () => record } } as never,
    listFolders: () => [],
  })
  const invoke = connectWindow(profiles.channels)
  return {
    ...base,
    profiles,
    invoke,
    toPath,
    read: (name: string) => readFileSync(toPath(name), 'utf8'),
    // A folder that nobody has written to does not exist, and readdirSync would throw there. It
    // counts as empty instead.
    listFiles: (place: keyof typeof folders) => (existsSync(folders[place]) ? readdirSync(folders[place]) : []),
    list: () => invoke('profile:list', { sessionId: 's' }),
    // Changes replace whole fields of the draft: without a models entry, the draft's empty list is
    // sent. With no previousPath the key is left out altogether, which makes the call a new
    // profile and not an edit.
    save: (changes: Partial<ProfileDraft>, previousPath?: string) =>
      invoke('profile:save', {
        sessionId: 's',
        profile: { ...draft, ...changes },
        ...(previousPath && { previousPath }),
      }),
  }
}

const draft: ProfileDraft = {
  name: 'backend',
  description: 'Changes services.',
  scope: 'global',
  models: [],
  systemPrompt: 'You work on services.',
}

/**
 * The head goes straight before the closing dashes, so one that is not empty has to end with a
 * line break. With an empty head, only name and description remain.
 */
const file = (head: string, body = 'Do it.') => `---\nname: backend\ndescription: Does it.\n${head}---\n${body}\n`

test('a profile is written to be read and edited by hand', async () => {
  const { save, read, list } = openWorld()
  // The second model has no provider, and the file has to leave that key out and not write an
  // empty one.
  const models = [{ providerId: 'p', modelId: 'm', reasoningEffort: 'high' }, { modelId: 'n' }]
  await save({
    scope: 'project',
    models,
    tools: [],
    skills: ['pdf'],
    maxIterations: 9,
    systemPrompt: '\nYou work.\n---\nWell. ',
  })
  // The empty tools list is written out, because it says something else than a missing key. The
  // scope is absent, since the folder already tells it. The instructions lose their outer white
  // space, and the dashes inside them do not end the frontmatter, as only the first closing line
  // counts.
  expect(read('project/backend.yml')).toBe(`---
name: backend
description: Changes services.
models:
  - providerId: p
    modelId: m
    reasoningEffort: high
  - modelId: n
tools: []
skills:
  - pdf
maxIterations: 9
---

You work.
---
Well.
`)
  const [profile] = (await list()).profiles
  expect(profile).toMatchObject({ models, tools: [], skills: ['pdf'], systemPrompt: 'You work.\n---\nWell.' })
})

test('an edit stays in the file that people have named, and keeps what the form does not know', async () => {
  // The file name differs from the profile's name, and it carries a comment, a key in another
  // language and a lone modelId, none of which the draft contains.
  const { save, read, toPath, listFiles, profiles } = openWorld({
    'own/my agent.yaml': file('color: red # mine\npermisos:\n  reglas: [denegar Leer(/etc)]\nmodelId: old\n'),
  })
  await save({ name: 'api', reasoningEffort: 'low' }, toPath('own/my agent.yaml'))
  expect(listFiles('own')).toEqual(['my agent.yaml'])
  expect(read('own/my agent.yaml')).toContain('color: red # mine')
  // The tool name follows the new name "api" although the file is still called "my agent.yaml".
  // The old modelId has given way to the draft's empty models, while the rule under "permisos"
  // survives the edit and is read as a permission rule.
  expect(profiles.listAgents('s')).toMatchObject([
    {
      toolName: 'subagent_api',
      models: [],
      reasoningEffort: 'low',
      permissions: { rules: ['denegar Leer(/etc)'], read: [], write: [] },
    },
  ])
})

test('an edit changes no more lines than it has to, whatever these end with', async () => {
  // A byte order mark, Windows line ends and a trailing comment are the things that parsing the
  // file and writing it anew would easily lose. The last empty entry gives the text its final line
  // break.
  const lines = ['\uFEFF---', 'name: backend # mine', 'description: Does it.', '---', '', 'Look.', 'Do it.', '']
  const { save, read, toPath } = openWorld({ 'own/backend.yml': lines.join('\r\n') })
  // The instructions come with bare line feeds but equal the body otherwise, so the body has to
  // keep its own line ends. Only the line at index 2 may differ afterwards.
  await save({ description: 'Does all.', systemPrompt: 'Look.\nDo it.' }, toPath('own/backend.yml'))
  expect(read('own/backend.yml')).toBe(lines.with(2, 'description: Does all.').join('\r\n'))
})

test('a profile can change its name, also in the case of letters alone, and move to the project', async () => {
  const { save, toPath, listFiles } = openWorld({ 'own/backend.yml': file('') })
  // On a file system that ignores case, both names lead to the same file, so a check for an
  // existing target or a removal of the old path could refuse the rename or lose the profile. The
  // listing shows the exact spelling and that one file is left.
  await save({ name: 'Backend' }, toPath('own/backend.yml'))
  expect(listFiles('own')).toEqual(['Backend.yml'])
  await save({ name: 'api', scope: 'project' }, toPath('own/Backend.yml'))
  expect([listFiles('own'), listFiles('project')]).toEqual([[], ['api.yml']])
})

test.each([
  ['the name of another one', { name: ' API ' }, 'already uses the file mine.yml'],
  ['a file that is there, though nobody can read it', { name: 'broken' }, 'already uses the file broken.yml'],
  ['a name that leads elsewhere', { name: '../../x' }, 'No file can have the name'],
  ['no instructions', { systemPrompt: ' ' }, 'would not be readable'],
])('nothing is written for %s', async (_, changes, message) => {
  // The name "api" lives in mine.yml, so a clash cannot be found by file name alone: " API " has
  // to match it without regard to case or outer spaces. The file broken.yml has no readable name,
  // and there it is the file name that clashes.
  const { save, read, toPath, listFiles } = openWorld({
    'own/backend.yml': file(''),
    'own/mine.yml': file('').replace('backend', 'api'),
    'own/broken.yml': 'not frontmatter at all',
  })
  await expect(save(changes, toPath('own/backend.yml'))).rejects.toThrow(message)
  // Still three files, and the edited one is unchanged to the letter: a refusal must come before
  // the first write or removal.
  expect(listFiles('own')).toHaveLength(3)
  expect(read('own/backend.yml')).toBe(file(''))
})

test("the project's profile runs in place of the person's own, and a broken file hides no other", async () => {
  // "Backend" and "backend" count as the same name across the two folders. Of the project's other
  // files, half.yml never closes its frontmatter, two.yml gives models and a providerId side by
  // side, and notes.txt is no profile at all.
  const { list, profiles, toPath, invoke } = openWorld({
    'own/a.yml': file('').replace('backend', 'Backend'),
    'project/b.yaml': file('tools: read_files, search\n'),
    'project/half.yml': '---\nname: x\n',
    'project/two.yml': file('models: [{ modelId: a }]\nproviderId: p\n'),
    'project/notes.txt': 'Nothing.',
  })
  const { profiles: found, errors } = await list()
  expect(found.map(({ name, scope, shadowed }) => [name, scope, shadowed])).toEqual([
    ['backend', 'project', false],
    ['Backend', 'global', true],
  ])
  // Both faulty files are reported by path, and notes.txt appears neither here nor among the
  // profiles.
  expect(errors.map(({ path }) => path)).toEqual([toPath('project/half.yml'), toPath('project/two.yml')])
  expect(profiles.listAgents('s')).toMatchObject([{ toolName: 'subagent_backend', tools: ['read_files', 'search'] }])
  // Once the project's profile is deleted, the person's own one is no longer shadowed and runs
  // again.
  await invoke('profile:delete', { sessionId: 's', path: toPath('project/b.yaml') })
  expect(profiles.listAgents('s')).toMatchObject([{ name: 'Backend' }])
  await expect(invoke('profile:delete', { path: toPath('project/half.yml') })).rejects.toThrow('no profile')
})

test('agents with names that look alike have tools of their own, whose names every model takes', () => {
  // This has 20 times 5 characters plus 4, so 104, well over the 64 that the pattern below allows.
  // The longer variant differs only in its last two letters, so cutting alone would give both the
  // same tool name.
  const long = `${'very '.repeat(20)}long`
  const { profiles } = openWorld(
    Object.fromEntries(
      ['QA', 'qa!', '日本', long, `${long}er`].map((name, index) => [
        `own/${index}.yml`,
        file('').replace('backend', name),
      ]),
    ),
  )
  const names = profiles.listAgents('s').map(({ toolName }) => toolName)
  expect(new Set(names).size).toBe(5)
  // "QA" and "qa!" both come down to "qa", so the second gets a number. The Japanese name keeps no
  // character that a tool name may have and falls back to "agent".
  expect(names).toEqual(expect.arrayContaining(['subagent_qa', 'subagent_qa_2', 'subagent_agent']))
  for (const name of names) expect(name).toMatch(/^\w{1,64}$/)
})

test('examples are written once, and never beside profiles of the person', async () => {
  const { profiles, invoke, listFiles, toPath } = openWorld()
  await profiles.start()
  expect(listFiles('own')).toEqual(['backend.yml', 'frontend.yml', 'revision.yml', 'traducciones.yml'])
  await invoke('profile:delete', { path: toPath('own/backend.yml') })
  // The second start finds one example deleted and must not bring it back.
  await profiles.start()
  expect(listFiles('own')).toHaveLength(3)

  // Even a file that cannot be read as a profile counts as the person's own and keeps the examples
  // away.
  const settled = openWorld({ 'own/broken.yml': 'x' })
  await settled.profiles.start()
  expect(settled.listFiles('own')).toEqual(['broken.yml'])
})

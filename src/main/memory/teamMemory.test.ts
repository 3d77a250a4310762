/*
 * Drives the team's memory over real folders on disk, since links, pipes and file sizes decide
 * much of what counts. Most tests write with appendEntry or upsertTopicPointer, change the files
 * by hand as people would, and then read them back through the parsers or the store. The purely
 * textual rules are checked on entries in memory. The tests share no folder, only one sample
 * entry, which they spread into variants and must not change in place.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { buildMemoryPrompt } from './memoryPrompt.ts'
import { findDisagreements, parseEntries, parseProfile, renderEntry, type TeamEntry } from './teamEntries.ts'
import { appendEntry, readAllEntries, upsertTopicPointer } from './teamFiles.ts'
import {
  findClash,
  resolveActiveTeamDir,
  reviewTeamMemories,
  teamMemoryOverview,
  teamMemoryPerson,
  teamMemoryTopic,
} from './teamMemoryStore.ts'

const prices: TeamEntry = {
  subject: 'Ana Díaz',
  role: 'lead',
  date: '2027-01-05',
  kind: 'decision',
  body: 'Prices are kept in cents.\nNever in euros.',
}

/**
 * The empty .git folder is what stops the search for the checkout at this project, also when it
 * starts in src. The memory's folder is not made here: the first entry creates it, so edit works
 * only after a write.
 */
function useTeam() {
  const project = useFolder()
  mkdirSync(join(project, '.git'))
  mkdirSync(join(project, 'src'))
  const teamDir = join(project, '.tarvo', 'team-memory') + sep
  const read = (name: string) => readFileSync(join(teamDir, name), 'utf8')
  return { project, teamDir, read, edit: (name: string, text: string) => appendFileSync(join(teamDir, name), text) }
}

test('a newer word of a person takes the place of the older one, and what people wrote by hand stays', async () => {
  const { teamDir, read, edit } = useTeam()
  await appendEntry(teamDir, prices)
  // The first line has no heading, so it belongs to the decision above it. "### Lunch" begins a
  // piece of its own that parseEntry cannot read, and such pieces are written back unchanged.
  edit('personas/ana-diaz.md', '\nSee the wiki.\n\n### Lunch\n\nAt one.\n')
  await appendEntry(teamDir, { ...prices, kind: 'compromiso', date: '2027-01-06', body: 'I review the cart.' })
  // Spaces and case differ, yet the slug is still ana-diaz and normalizeSubject gives "ana díaz"
  // for both, so the decision of January is marked. The promise stays active because its kind
  // differs.
  await appendEntry(teamDir, {
    ...prices,
    subject: ' ana díaz ',
    date: '2027-02-01',
    body: 'Prices are kept in mills.',
  })

  expect(read('personas/ana-diaz.md')).toBe(`# Ana Díaz

### 2027-01-05 · decision · Ana Díaz (lead)

Prices are kept in cents.
Never in euros.

See the wiki.

_Superada el 2027-02-01 por otra entrada de la misma persona. Se conserva como historia._

### Lunch

At one.

### 2027-01-06 · compromiso · Ana Díaz (lead)

I review the cart.

### 2027-02-01 · decision · ana díaz (lead)

Prices are kept in mills.
`)
  // The file has four headings of the third level but gives three entries, since Lunch is none.
  expect((await readAllEntries(teamDir)).map(({ supersededOn }) => supersededOn)).toEqual([
    '2027-02-01',
    undefined,
    undefined,
  ])
})

test('a new word of "Ana (QA)" takes the place of hers alone, and her head tells who she is', async () => {
  const { project, teamDir, read, edit } = useTeam()
  // With the role kept, the heading would end in "Ana (QA) (lead)" and read back as Ana with the
  // role "QA) (lead".
  const { role: _, ...plain } = prices
  for (const [subject, date] of [
    ['Ana (QA)', '2027-01-05'],
    ['Ana (Backend)', '2027-01-06'],
    ['Ana (QA)', '2027-02-01'],
  ] as const) {
    // Both people normalize to "ana". Only their separate files, ana-qa.md and ana-backend.md,
    // keep one from replacing the other's word.
    await appendEntry(teamDir, { ...plain, subject, date })
  }
  const states = (await readAllEntries(teamDir)).map(({ role, date, supersededOn }) => [role, date, supersededOn])
  expect(states).toEqual([
    ['Backend', '2027-01-06', undefined],
    ['QA', '2027-01-05', '2027-02-01'],
    ['QA', '2027-02-01', undefined],
  ])
  // "Eva Ruiz" would lead to eva-ruiz.md, not to this file. The list therefore gives the file's
  // own name, with which the file can be found again.
  edit('personas/eva.md', '# Eva Ruiz\n')
  expect((await teamMemoryOverview(project)).people).toEqual(['Ana (Backend)', 'Ana (QA)', 'eva'])
  const header = `${read('personas/eva.md')}\n_Ficha **propuesta**_\n\n- **Rol:** Ventas\n- **Edad:** 40\n`
  expect(parseProfile(header)).toEqual({ subject: 'Eva Ruiz', proposed: true, role: 'Ventas' })
})

test('an entry reads back as it was written, whatever stands in its text', () => {
  // Writing puts one backslash before each line that looks like structure, and reading takes one
  // away. The line that already has a backslash gets a second, so its own survives.
  const entry = {
    ...prices,
    body: 'As agreed:\n### not a heading\n\\### nor this\n_Superada el 2020-01-01 is no mark._',
  }
  expect(parseEntries(renderEntry(entry))).toEqual([entry])
  const corrected = `${renderEntry(prices)}\n\n_Superada el 2027-02-01 por otra._\n\n_Corregida por Ben el 2027-02-02. Antes decía:_\n\n> Prices\n> vary.\n`
  expect(parseEntries(`# Ana\n\n${corrected}`)).toEqual([
    {
      ...prices,
      supersededOn: '2027-02-01',
      correction: { by: 'Ben', on: '2027-02-02', previousBody: 'Prices\nvary.' },
    },
  ])
})

test.each([
  [{ subject: ' ' }, 'necesita saber de quién es la postura'],
  [{ body: '\n' }, 'sin texto no se guarda'],
  [{ date: '2027-1-5' }, 'La fecha "2027-1-5" no es una fecha absoluta'],
  [{ kind: 'rumour' }, 'Tipo de entrada desconocido: "rumour".'],
])('an entry with %j is refused', (fields, message) => {
  expect(() => renderEntry({ ...prices, ...fields } as TeamEntry)).toThrow(message)
})

test('a topic has one line for each person, below what people wrote there', async () => {
  const { project, teamDir, read, edit } = useTeam()
  // The topic's slug is que-precios, the same as for "que precios" below, so the later calls
  // change this file and keep its first heading.
  await upsertTopicPointer(teamDir, 'Qué / precios', prices)
  expect(read('temas/que-precios.md')).toBe(`# Qué / precios

Quién ha dicho qué sobre esto. El texto entero está en cada persona.

- [Ana Díaz](../personas/ana-diaz.md) (lead) · 2027-01-05 — Prices are kept in cents.
`)
  edit('temas/que-precios.md', '\nSee the wiki, too.\n')
  await upsertTopicPointer(teamDir, 'que precios', { ...prices, date: '2027-02-01', body: 'In mills.' })
  // This name leaves no letters for a slug, so its file is named by twelve hex digits of a hash.
  await upsertTopicPointer(teamDir, 'que precios', { ...prices, subject: '李雷', body: 'In yuan.' })
  const { content } = await teamMemoryTopic(project, 'Qué / precios')
  expect(content).toMatch(
    /^# Qué \/ precios\n\n- \[Ana Díaz\].* — In mills\.\n\nSee the wiki, too\.\n- \[李雷\]\(\.\.\/personas\/[0-9a-f]{12}\.md\).*\n$/,
  )
})

test('people who hold different things are told apart from the agent and from what is past', () => {
  const ben = { ...prices, subject: 'Ben' }
  const past = { ...ben, supersededOn: '2027-02-01' }
  const agent = { ...ben, subject: 'agent' }
  // Ben's decision is past and the agent does not count, so each kind is left with one person.
  expect(findDisagreements([prices, past, agent, { ...ben, kind: 'compromiso' }])).toEqual([])
  expect(findDisagreements([prices, agent, ben, past])).toEqual([[prices, ben]])
})

test('an intent meets the newest decision about the same thing', async () => {
  const { project, teamDir } = useTeam()
  await appendEntry(teamDir, { ...prices, body: 'Checkout totals are rounded before discounts.' })
  await appendEntry(teamDir, {
    ...prices,
    subject: 'Ben',
    date: '2027-03-01',
    body: 'Checkout discounts and totals: cents only.',
  })
  await appendEntry(teamDir, {
    ...prices,
    subject: 'Eva',
    date: '2027-04-01',
    kind: 'duda',
    body: 'Checkout totals, discounts?',
  })
  // Three words remain: totals, checkout and discounts. "Without" is a common word and the others
  // are too short. Three is just enough, and Eva's newer entry is a doubt, which binds nobody.
  const intent = 'Show the totals of the checkout without discounts'
  expect((await findClash(teamDir, intent))?.text).toMatch(/· Ben \(lead\)\n\nCheckout discounts and totals/)
  // Only "totals" and "change" remain here, so the answer comes before any file is read.
  expect(await findClash(teamDir, 'Would those totals ever change, please?')).toBeUndefined()
  expect(await teamMemoryOverview(join(project, 'src'))).toMatchObject({
    directory: teamDir,
    people: ['Ana Díaz', 'Ben', 'Eva'],
    active: 3,
    conflicts: [[{ subject: 'Ana Díaz' }, { subject: 'Ben' }]],
  })
})

test('what the team holds of files that are gone is found, in each repository once', async () => {
  const { project, teamDir } = useTeam()
  writeFileSync(join(project, 'src', 'cart.ts'), '')
  // The line number is cut off before the file is looked up. The command has no slash and so names
  // no file.
  await appendEntry(teamDir, { ...prices, body: 'Totals come from `src/cart.ts:12`, not from `npm run totals`.' })
  await appendEntry(teamDir, { ...prices, kind: 'compromiso', body: 'I tidy up `src/old/cart.ts`.' })
  const folders = [project, join(project, 'src'), useFolder()]
  expect(await reviewTeamMemories(folders)).toEqual({ active: 2, superseded: 0, conflicts: [], stale: [] })
  expect((await reviewTeamMemories(folders, { withCode: true })).stale).toMatchObject([{ kind: 'compromiso' }])
})

test('agents remember their team where the repository does, unless somebody chose otherwise', () => {
  const { project, teamDir } = useTeam()
  // A setting of true gives the folder even before it exists, so that a first entry can be
  // written.
  expect([undefined, true].map((setting) => resolveActiveTeamDir(project, setting))).toEqual([undefined, teamDir])
  mkdirSync(teamDir, { recursive: true })
  writeFileSync(join(teamDir, 'CATEGORIAS.md'), '')
  expect([undefined, false].map((setting) => resolveActiveTeamDir(project, setting))).toEqual([teamDir, undefined])
  vi.stubEnv('LOOMDESK_DISABLE_TEAM_MEMORY', ' YES ')
  expect(resolveActiveTeamDir(project, true)).toBeUndefined()
  // Without this, the last check would pass because of the variable and not because of the link.
  vi.unstubAllEnvs()
  rmSync(teamDir, { recursive: true })
  // The separator at the end has to go, as the link itself takes the folder's place.
  symlinkSync(useFolder(), resolve(teamDir))
  expect(resolveActiveTeamDir(project, true)).toBeUndefined()
})

test('of what a clone brings as its team memory, only files in it count, and only so much', async () => {
  const { project, teamDir } = useTeam()
  const elsewhere = useFolder()
  const lists = join(elsewhere, 'lists.md')
  // One text serves as a list of categories and as Eva's file, so it would show up in either place
  // if a link were followed.
  writeFileSync(lists, `- [taxes](taxes.md) — Mine\n\n${renderEntry({ ...prices, subject: 'Eva' })}\n`)
  mkdirSync(join(teamDir, 'personas'), { recursive: true })
  symlinkSync(lists, join(teamDir, 'personas', 'eva.md'))
  symlinkSync('/dev/ptmx', join(teamDir, 'personas', 'device.md'))
  execFileSync('mkfifo', [join(teamDir, 'personas', 'pipe.md')])
  // This is more than the 1,048,576 bytes that are read in all. It is passed over, and smaller
  // files still count.
  writeFileSync(join(teamDir, 'personas', 'large.md'), renderEntry({ ...prices, body: 'x'.repeat(1_100_000) }))
  const long = { ...prices, subject: 'Ben', body: `Checkout discounts and totals ${'x'.repeat(100_000)}` }
  writeFileSync(join(teamDir, 'personas', 'ben.md'), renderEntry(long))
  expect((await readAllEntries(teamDir)).map(({ subject }) => subject)).toEqual(['Ben'])
  expect((await findClash(teamDir, 'Discounts and totals of the checkout'))?.text.length).toBeLessThan(4001)
  expect(await teamMemoryPerson(project, 'Eva')).toBe('')

  const memoryDir = join(elsewhere, 'memory') + sep
  const readPrompt = (teamMemoryDir = teamDir) =>
    buildMemoryPrompt({ memoryDir, personalMemoryDir: memoryDir, teamMemoryDir })
  const withoutTeam = await readPrompt()
  const categories = join(teamDir, 'CATEGORIAS.md')
  for (const target of [lists, '/dev/ptmx']) {
    symlinkSync(target, categories)
    expect(await readPrompt()).toBe(withoutTeam)
    rmSync(categories)
  }
  mkdirSync(memoryDir)
  // Opening a pipe for reading waits for a writer, so a plain read would hang here.
  execFileSync('mkfifo', [join(memoryDir, 'MEMORY.md')])
  expect(await readPrompt()).toBe(withoutTeam)

  const entries = Array.from({ length: 400 }, (_, index) => `- [c${index}](c) — ${'x'.repeat(300)}\n`)
  writeFileSync(categories, entries.join(''))
  const link = join(elsewhere, 'link')
  symlinkSync(project, link)
  const prompt = await readPrompt(join(link, '.tarvo', 'team-memory') + sep)
  expect(prompt).toMatch(/- \[c49\]\(.*\) — x{200}\n- At least \d+ more stand in `.*link.*CATEGORIAS\.md`\.\n/)
  expect(prompt.length - withoutTeam.length).toBeLessThan(30_000)

  // Lines that look like entries until their last character would keep a careless search busy.
  writeFileSync(categories, `- [taxes](taxes.md)${' '.repeat(5_000)}x\ry`)
  // At about 400,000 bytes the file is still within the limit, so its long heading really is
  // parsed.
  writeFileSync(join(teamDir, 'personas', 'ben.md'), renderEntry({ ...prices, subject: `Ben${' ('.repeat(200_000)}` }))
  const start = performance.now()
  expect(await readPrompt()).toContain('[taxes]')
  expect(await readAllEntries(teamDir)).toHaveLength(1)
  expect(performance.now() - start).toBeLessThan(10_000)
})

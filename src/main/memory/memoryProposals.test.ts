/*
 * Follows proposals from an agent's suggestion to the person's answer, with real files below a
 * test folder. Each test starts with a new base, project and tray, and moves time by changing
 * `now`, which the services read through a function. The checks look at the list of open
 * proposals, at the memory files that an answer writes, and at the logs and events, since a secret
 * must not turn up in any of them.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { MemoryFolders } from './memoryFolders.ts'
import { MemoryProposals } from './memoryProposals.ts'

const DAY_MS = 24 * 60 * 60_000
/**
 * Has a form that the scan reports as `provider-token`, which the tests on secrets rely on.
 */
const KEY = `sk-live-${'4f7a9c0d'.repeat(4)}`

let base: TestBase
let now: number
let project: string
let proposals: MemoryProposals
let folders: MemoryFolders
let logged: unknown[]

beforeEach(() => {
  // Without an offset this is local time, so noon falls on the same calendar day in whatever zone
  // the tests run.
  now = Date.parse('2027-01-05T12:00')
  logged = []
  base = openTestBase({ settings: { 'memory.teamEnabled': true }, now: () => now })
  project = join(base.root, 'shop')
  mkdirSync(join(project, '.git'), { recursive: true })
  folders = new MemoryFolders({ ...base, listKnownFolders: () => [] })
  // Keeps the info entries apart from those of the base, so that a test can count them and search
  // them for the key.
  const log = { ...base.log, info: (...entry: unknown[]) => void logged.push(entry) }
  // Every id gives a session of the same project, so `another` is a second conversation that
  // shares the tray with `s`.
  const getSession = (id: string) => ({ id, projectPath: project, archived: false })
  proposals = new MemoryProposals({ ...base, log, folders, getSession })
})

const tabs = { name: 'tabs', description: 'We indent with tabs', type: 'feedback', text: 'Ana wants them.' }
const cents = { team: 'decision', subject: 'Ana', topic: 'Prices', text: 'Prices are kept in cents.' }

/**
 * Each call is a turn of its own, so the limit per turn applies to the memories of one call and
 * not across calls.
 */
const propose = (...memories: unknown[]) => proposals.propose('s', crypto.randomUUID(), memories)
const readMemory = (name: string) => readFileSync(join(folders.resolveDefaultMemoryDir(project), name), 'utf8')
const readTeam = (name: string) => readFileSync(join(project, '.tarvo', 'team-memory', name), 'utf8')
const findInFiles = (text: string) => {
  // `grep` exits with an error status when it finds nothing, which makes `execFileSync` throw.
  // That becomes an empty string.
  try {
    return execFileSync('grep', ['-rl', text, base.root], { encoding: 'utf8' })
  } catch {
    return ''
  }
}

test('what an agent proposes is kept once the person says yes, in their words', async () => {
  await propose(tabs, cents, { nonsense: true })
  // The newest comes first, so the team's proposal precedes the one made before it. The entry
  // without a usable form is dropped and does not hold up the other two.
  const [ofTeam, ofProject] = proposals.list('s')
  expect(ofProject).toMatchObject({ scope: 'individual', description: tabs.description, text: tabs.text })
  expect(ofTeam).toMatchObject({ scope: 'team', subject: 'Ana', text: cents.text })
  expect(proposals.listNotices('s')).toMatchObject([{ message: '{"proposedMemories":2}' }])
  expect(proposals.listNotices('another')).toEqual([])

  await proposals.accept('another', ofProject!.id, { description: 'We use tabs', text: 'Ana and Ben want them.' })
  expect(readMemory('tabs.md')).toBe(
    '---\nname: tabs\ndescription: We use tabs\nmetadata:\n  type: feedback\n---\n\nAna and Ben want them.\n',
  )
  expect(readMemory('MEMORY.md')).toContain('- [tabs](tabs.md) — We use tabs')
  await proposals.accept('s', ofTeam!.id, { subject: 'Ana', text: cents.text })
  expect(readTeam('personas/ana.md')).toContain('### 2027-01-05 · decision · Ana\n\nPrices are kept in cents.')
  expect(readTeam('temas/prices.md')).toContain('[Ana](../personas/ana.md)')
  expect(proposals.list('s')).toEqual([])
  // Each change reaches the conversation in which they were made, wherever the person has answered.
  const told = base.events.flatMap((event) => (event.kind === 'log' ? [[event.sessionId, event.payload.message]] : []))
  // One event for the proposals and one for each answer. All go to `s`, although the first answer
  // came from `another`.
  expect(told).toEqual([2, 1, 0].map((count) => ['s', `{"proposedMemories":${count}}`]))
  await expect(proposals.accept('s', ofTeam!.id, { text: 'Again' })).rejects.toThrow('ya no está pendiente')
})

test('a decision of an evening has the date of that day, and is not proposed again', async () => {
  vi.stubEnv('TZ', 'America/Los_Angeles')
  // This evening is already the next day in UTC, so a date taken from UTC would fail the check
  // below.
  now = Date.parse('2027-01-05T18:00-08:00')
  const decision = { ...cents, subject: 'Ana (QA)' }
  await propose(decision)
  const [proposal] = proposals.list('s')
  await proposals.accept('s', proposal!.id, { subject: 'Ana (QA)', text: cents.text })
  expect(readTeam('personas/ana-qa.md')).toContain('### 2027-01-05 · decision · Ana (QA)')
  // After 15 days the decided proposal no longer counts in the tray, which keeps 14. What stops
  // the repetition now is the entry in the team's files: its digest covers subject, kind and text,
  // but not the date.
  now += 15 * DAY_MS
  await propose(decision)
  expect(proposals.list('s')).toEqual([])
  vi.unstubAllEnvs()
})

test('a memory of the same name stays', async () => {
  // The texts have to differ, since a second proposal with the same digest would be refused before
  // any file name is chosen.
  for (const text of ['One.', 'Two.']) {
    await propose({ ...tabs, text })
    const { id } = proposals.list('s')[0]!
    await proposals.accept('s', id, { description: 'Tabs', text })
  }
  expect([readMemory('tabs.md'), readMemory('tabs-2.md')]).toMatchObject(
    [/One\./, /Two\./].map((text) => expect.stringMatching(text)),
  )
})

test('a key for the team is refused, and is in no file, log or answer', async () => {
  await propose({ ...cents, text: `Use ${KEY}` })
  expect(proposals.list('s')).toEqual([])
  await propose(cents)
  const { id } = proposals.list('s')[0]!
  // The person's revision is checked again before it is written. The rejection is turned into a
  // value so that its code, its findings and its text can all be examined.
  const failure = await proposals.accept('s', id, { subject: 'Ana', text: `Use ${KEY}` }).catch((error: Error) => error)
  expect(failure).toMatchObject({ code: 'shared-memory-secret', findings: [{ kind: 'provider-token' }] })
  expect(JSON.stringify([String(failure), logged, base.logged, base.events])).not.toContain(KEY)
  expect(logged).toHaveLength(1)
  expect(findInFiles(KEY)).toBe('')
  // The failure came before the tray was written, so the proposal is still open and can be
  // answered again.
  expect(proposals.list('s')).toHaveLength(1)
})

test('what looks like a secret is not kept before the person has read that it does', async () => {
  await propose({ ...tabs, text: `Use ${KEY}` })
  const [proposal] = proposals.list('s')
  // The tray keeps the digest but not the content, so there is nothing to show and the person has
  // to supply the words.
  expect(proposal).toMatchObject({ description: '', text: '' })
  expect(findInFiles(KEY)).toBe('')
  const answer = { description: 'Staging', text: `Use ${KEY}` }
  await expect(proposals.accept('s', proposal!.id, answer)).rejects.toThrow('explicit-confirmation-required')
  await proposals.accept('s', proposal!.id, { ...answer, confirmSensitive: true })
  // No name was kept with the proposal either, and the file is called after the description in the
  // answer.
  expect(readMemory('staging.md')).toContain(KEY)
})

test('a tray fills up, and empties with time, whatever the person has decided', async () => {
  // Five memories in one turn meet a limit of three, so Fact 0 to Fact 2 stay and the other two
  // are refused.
  await propose(...Array.from({ length: 5 }, (_, index) => ({ ...tabs, text: `Fact ${index}` })))
  expect(proposals.list('s')).toHaveLength(3)
  await propose({ ...tabs, text: 'Fact 0' })
  expect(proposals.list('s')).toHaveLength(3)
  // The first in the list is the newest, Fact 2. Its record stays in the tray as rejected, so the
  // same fact is refused when it comes again.
  await proposals.reject('s', proposals.list('s')[0]!.id)
  await propose({ ...tabs, text: 'Fact 2' })
  expect(proposals.list('s')).toHaveLength(2)

  // The limit of 20 per session counts decided proposals too. Three are stored, so 17 of these
  // fit, and with the two still open that makes 19.
  for (let count = 0; count < 20; count++) await propose({ ...tabs, text: `More ${count}` })
  expect(proposals.list('s')).toHaveLength(19)
  now += 15 * DAY_MS
  expect(proposals.list('s')).toEqual([])
  // The rejection has left the tray together with everything else of that age, so the fact may be
  // proposed once more.
  await propose({ ...tabs, text: 'Fact 2' })
  expect(proposals.list('s')).toHaveLength(1)
})

test('what nobody has answered in time is removed, and its conversation hears of it', async () => {
  await propose(tabs)
  now += 13 * DAY_MS
  // Storing a proposal also drops those older than 14 days. At 13 days the first one survives this
  // and is left for `expire` to remove.
  await propose(cents)
  expect(await proposals.expire({ actor: 'scheduler' })).toEqual([])
  now += 2 * DAY_MS
  expect(await proposals.expire({ actor: 'scheduler', sessionId: 'another' })).toEqual([])
  // The first proposal is now 15 days old and the second two. The list would hide the old one
  // anyway, but `expire` reads the stored document unfiltered and can still return its content.
  expect(await proposals.expire({ actor: 'scheduler' })).toMatchObject([{ payload: { memory: { name: 'tabs' } } }])
  expect(findInFiles(tabs.description)).toBe('')
  expect(proposals.list('s')).toMatchObject([{ subject: 'Ana' }])
})

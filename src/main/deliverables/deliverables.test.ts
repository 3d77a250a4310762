/*
 * Runs the tools that give files to the person inside an opened agent world, and looks at the
 * outcome from the person's side. `openAgent` prepares a session for each test. Tools are then
 * called as the agent would call them, while `invoke` asks the channels what is listed, what can
 * be read and what can be opened.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeVerificationArtifact } from '@loomdesk/engine-core/artifacts'
import { makeSubSessionId } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

/**
 * Opens a world of its own for each test, so documents and events of one test do not count in
 * another.
 */
async function openAgent() {
  const opened = await openAgentWorld()
  const sessionId = await opened.create('auto')
  const tools = opened.sessions.subjectTools.list(sessionId)
  // Finds the tool by its name at each call and runs it as the main agent of the session. A name
  // that is not in the list fails the test right here.
  const call = (name: string, input: object) =>
    tools.find((one) => one.name === name)!.execute(input, { sessionId, agentId: 'main', iteration: 1 })
  const listDocuments = async () => (await opened.invoke('documents:list', { sessionId })).map(({ path }) => path)
  return { ...opened, sessionId, call, listDocuments }
}

test('what an agent makes lies among the documents of its session, and takes the place of none', async () => {
  const { call, events, invoke, listDocuments, sessionId } = await openAgent()
  const artifact = { format: 'xlsx', title: 'Ventas 2026/27', sheets: [{ name: 'A', headers: ['a'], rows: [[null]] }] }
  // Both calls run at once with the same title, so they compete for one file name. Neither may
  // overwrite the other.
  const made = await Promise.all([call('create_artifact', { artifact }), call('create_artifact', { artifact })])
  expect(made).toEqual([
    expect.objectContaining({
      sessionId,
      caption: 'Ventas 2026/27.xlsx',
      presentation: 'attach',
      retention: 'session',
    }),
    expect.not.objectContaining({ panelWarning: expect.anything() }),
  ])
  // The slash of the title cannot stand in a file name and becomes a dash, while the caption above
  // keeps it. The blank sorts before the dot, which puts "(2)" first.
  const names = ['Ventas 2026-27 (2).xlsx', 'Ventas 2026-27.xlsx']
  expect((await listDocuments()).toSorted()).toEqual(names)
  // Keeps the targets of the panel events alone; one is expected for each of the two documents.
  const shown = events.flatMap((event) => (event.kind === 'artifacts-open-in-panel' ? [event.payload.target] : []))
  expect(shown.map(({ name }) => name).toSorted()).toEqual(names)
  expect(shown[0]).toMatchObject({ kind: 'document', scope: { sessionId } })

  // A temporary file gets a folder of its own outside the listed documents, and its path still
  // works for reading the spreadsheet.
  const { path } = (await call('create_artifact', { artifact: { ...artifact, temporary: true } })) as { path: string }
  expect(path).toMatch(/^\.loom-temporary\/\d{13}-[\da-f-]{36}\/Ventas 2026-27\.xlsx$/)
  expect(await invoke('documents:readSpreadsheet', { sessionId, path })).toMatchObject({ sheets: [{ name: 'A' }] })
  expect(shown).toHaveLength(2)
})

test('an agent hands over the files of its folder, and no others', async () => {
  const { call, listDocuments, project, root } = await openAgent()
  writeFileSync(join(root, 'secret.txt'), 'secret')
  writeFileSync(join(project, 'film.mp4'), 'film')
  // Two ways out of the project: a link that is itself the delivered path, and a linked folder on
  // the way to a file. They fail with different reasons below.
  symlinkSync(join(root, 'secret.txt'), join(project, 'link.txt'))
  symlinkSync(root, join(project, 'folder'))
  writeFileSync(join(project, 'large.bin'), '')
  // Stretches the empty file to one byte above the limit without writing that much content.
  truncateSync(join(project, 'large.bin'), 50_000_001)
  for (const [path, reason] of [
    ['../secret.txt', 'must remain inside'],
    ['folder/secret.txt', 'must remain inside'],
    ['link.txt', 'not a symlink'],
    ['.', 'must be a regular file'],
    ['none.txt', 'does not exist: none.txt'],
    ['large.bin', 'exceeds the 50000000-byte limit'],
  ]) {
    await expect(call('deliver_file', { path })).rejects.toThrow(reason)
  }
  // Exactly the limit is still accepted.
  truncateSync(join(project, 'large.bin'), 50_000_000)
  expect(await call('deliver_file', { path: 'large.bin' })).toMatchObject({ sizeBytes: 50_000_000 })
  const film = { path: 'film.mp4', caption: 'The film' }
  expect(await call('deliver_file', film)).toMatchObject({ ...film, filename: 'film.mp4' })
  // The caption becomes the file name and takes over the extension of the delivered file. Nothing
  // that was refused above has left a document behind.
  expect((await listDocuments()).toSorted()).toEqual(['The film.mp4', 'large.bin'])
})

test('where an agent may not write documents, what it makes is kept all the same', async () => {
  const { call, listDocuments, project } = await openAgent()
  mkdirSync(join(project, '.tarvo'))
  // The rule covers the `docs` folder of the project. It is written when the session is already
  // open, and the calls below have to heed it.
  const rules = [`denegar Todo(${project}/docs/**)`]
  writeFileSync(join(project, '.tarvo', 'permissions.json'), JSON.stringify({ reglas: rules }))
  const artifact = { format: 'pptx', title: 'A', slides: [{ title: 'A' }] }
  // The call succeeds although no document can be written: the result has an id under which the
  // file is kept, and a warning tells that the panel did not open.
  expect(await call('create_artifact', { artifact })).toMatchObject({
    artifactId: expect.any(String),
    panelWarning: expect.stringContaining('could not be opened in the panel'),
  })
  // A temporary file has no such way out, so the same rule makes the call fail with the name of
  // the file.
  await expect(call('create_artifact', { artifact: { ...artifact, temporary: true } })).rejects.toThrow('A.pptx')
  expect(await listDocuments()).toEqual([])
})

test('what tools keep for the person is listed where no document shows it, and can be opened', async () => {
  const { artifactStore, call, events, invoke, sessionId } = await openAgent()
  const artifact = { format: 'xlsx', title: 'Sales', sheets: [{ name: 'A', headers: ['a'], rows: [[1]] }] }
  // This one lies among the documents, so the list of kept artifacts leaves it out.
  await call('create_artifact', { artifact })
  const finding = { file: 'a.ts', line: 1, priority: 'high', category: 'bug', summary: 'A', scenario: 'B' }
  await call('report_findings', { findings: [finding], caption: 'Review 1/2' })
  const metadata = { verificationRunId: randomUUID() }
  // An agent that the session has called.
  const context = { sessionId: makeSubSessionId(sessionId, 'tester'), toolCallId: 'call', metadata }
  await writeVerificationArtifact(artifactStore, context, 'console.log', 'ready')
  // The whole of an output that was cut.
  await artifactStore.write({ sessionId, ownerId: sessionId, toolCallId: 'a', content: 'long', mimeType: 'text/plain' })

  // Four things were made, and two are listed: the spreadsheet has a document already, and the cut
  // output was written without a `presentation`.
  const listed = await invoke('session:artifactList', { sessionId })
  expect(listed.map(({ name }) => name).toSorted()).toEqual(['Review 1-2.json', 'console.log'])
  // The log belongs to the called agent's session, yet it is opened with the id of the session
  // that called it.
  const { artifactId } = listed.find(({ name }) => name === 'console.log')!
  expect(await invoke('session:artifactOpen', { sessionId, artifactId })).toMatchObject({
    contentBase64: Buffer.from('ready').toString('base64'),
    preview: { mimeType: 'text/plain' },
  })
  expect(events).toContainEqual(expect.objectContaining({ kind: 'deliverables-changed', sessionId }))
  // `catch(String)` turns the rejection into text, so an answer that wrongly succeeds fails the
  // next check.
  const other = await invoke('session:artifactOpen', { sessionId, artifactId: 'art_0123456789' }).catch(String)
  expect(other).toContain('Artifact not found')
})

test('what an agent reports is no comment of the person', async () => {
  const { call, invoke, sessionId } = await openAgent()
  // The category is the point of this case: the finding carries the name of a person's comment,
  // and is still returned as a finding only.
  const finding = { file: 'a.ts', line: 1, priority: 'high', category: 'user-comment', summary: 'A', scenario: 'B' }
  expect(await call('report_findings', { findings: [finding] })).toMatchObject({
    preview: { caption: 'Findings', presentation: 'render' },
    findings: [{ ...finding, status: 'open' }],
  })
  expect(await invoke('comment:list', { sessionId })).toEqual([])
})

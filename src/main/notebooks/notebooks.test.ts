/*
 * Checks that an edit through the notebook executor changes only the cell it names, that it is
 * refused when the agent's reading is out of date, and that pictures and long texts are shortened
 * for reading without being lost on writing. Each test starts with a new executor and a notebook
 * of two cells, one code and one markdown. Small helpers send the calls, and the expectations look
 * at the answer or at the file itself. The last test drives the tool through a whole agent world
 * with a project of its own.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { quickScope } from '@loomdesk/engine-core/access'
import { TRUNCATE_MARKER_DEFAULT, truncateMiddleByChars } from '@loomdesk/engine-shared'
import { beforeEach, expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { useFolder } from '../../../test/support/folder.ts'
import { createNotebookExecutor } from './notebookExecutor.ts'

type Input = Parameters<ReturnType<typeof createNotebookExecutor>>[0]

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** A notebook with numbers and signs that JavaScript would spell in another way. */
const plot = `{
   "cell_type": "code",
   "execution_count": 7,
   "id": "code-1",
   "metadata": {"scale": 1.0, "seed": 1208925819614629174706176, "tag": "\\u003cb\\u003e"},
   "outputs": [{"data": {"image/png": "${PICTURE}\\n", "text/plain": ["<Figure>"]}, "output_type": "display_data"}],
   "source": ["plot()\\n", "show()"]
  }`
const text = `{
   "attachments": {"cat.png": {"image/png": "${PICTURE}"}},
   "cell_type": "markdown",
   "id": "text-1",
   "metadata": {"scale": 1.0},
   "source": ["# Cats"]
  }`
/**
 * Indents by one blank for each level, so cells begin at two and their members at three, as in the
 * two texts above. The executor derives its layout from this, which lets whole files be compared.
 * A `minor` of 4 makes a notebook whose cells get no ids.
 */
const notebookOf = (cells: readonly string[], minor = 5) =>
  `{\n "cells": [\n  ${cells.join(',\n  ')}\n ],\n "metadata": {"kernelspec": {"name": "py"}, "v": 1.0},\n "nbformat": 4,\n "nbformat_minor": ${minor}\n}\n`

let root: string
let project: string
let file: string
let execute: ReturnType<typeof createNotebookExecutor>

beforeEach(() => {
  root = useFolder()
  project = join(root, 'project')
  file = join(project, 'a.ipynb')
  mkdirSync(project)
  writeFileSync(file, notebookOf([plot, text]))
  // The executor remembers in memory who has read what, so a new one begins with no readings. Its
  // data folder lies beside the project, not in it.
  execute = createNotebookExecutor({ dataDir: join(root, 'data'), getScope: () => quickScope('normal', project) })
})

/**
 * Reads the whole notebook as session `s1` unless told otherwise. Readings are kept for each
 * session, so another `sessionId` stands for another agent.
 */
const run = (input: Partial<Input>, sessionId = 's1', metadata = {}) =>
  execute({ operation: 'read', path: 'a.ipynb', ...input }, project, {
    sessionId,
    agentId: 'a',
    iteration: 1,
    metadata,
  })
const update = (cellIndex: number, change: Partial<Input>) => run({ operation: 'update_cell', cellIndex, ...change })
const append = (source: string, sessionId?: string) => run({ operation: 'append_cell', source }, sessionId)
/**
 * Needs a current reading of cell 0 or of the whole notebook, which makes it a probe for whether
 * one counts.
 */
const edit = () => update(0, { source: '1' })
const readText = (answer: unknown, index: number) => (answer as { cells: { source: string }[] }).cells[index]?.source
const readCells = () => JSON.parse(readFileSync(file, 'utf8')).cells

test.each([
  ['as Jupyter writes it', (json: string) => json],
  ['with other line ends', (json: string) => json.replaceAll('\n', '\r\n')],
  ['in one line', (json: string) => json.replaceAll(/\n */g, '')],
])('a change leaves all other bytes of a notebook as they were, %s', async (_, spell) => {
  // The changed cell stands in the middle, so there are bytes to compare on both sides of it.
  const json = spell(notebookOf([plot, text, plot]))
  writeFileSync(file, json)
  await run({})
  await update(1, { source: '# Dogs\nand "ñandús"' })
  const written = readFileSync(file, 'utf8')
  const start = json.indexOf(spell(text))
  // The number of characters behind the old cell. Counting from the end finds the same place in
  // the new file, though the new cell has another length.
  const end = json.length - start - spell(text).length
  expect(written.slice(0, start)).toBe(json.slice(0, start))
  expect(written.slice(-end)).toBe(json.slice(-end))
  const cell = written.slice(start, -end)
  expect(JSON.parse(cell).source).toEqual(['# Dogs\n', 'and "ñandús"'])
  // The blank is optional because a notebook in one line has no indentation, and its cell is then
  // written without blanks after the colons.
  expect(cell).toMatch(/"scale": ?1\.0/)
  // A rewritten cell takes over the line ends of the file. In one line there are none, and both
  // sides are undefined.
  expect(cell.match(/\r?\n/)?.[0]).toBe(json.match(/\r?\n/)?.[0])
})

test('a cell keeps what still belongs to it', async () => {
  await run({})
  // This is the joined text of the cell as it stands, so nothing is written and the outputs
  // survive.
  await update(0, { source: 'plot()\nshow()' })
  expect(readFileSync(file, 'utf8')).toBe(notebookOf([plot, text]))

  await update(0, { source: 'plot(2)' })
  const metadata = { scale: 1, seed: 2 ** 80, tag: '<b>' }
  const changed = { cell_type: 'code', execution_count: null, id: 'code-1', metadata, outputs: [], source: ['plot(2)'] }
  expect(readCells()[0]).toEqual(changed)
  // The seed is 2 ** 80, which JavaScript would write as 1.2089258196146292e+24. The digits and
  // the escaped signs stay as they were, while the changed cell is laid out anew, with each member
  // of its metadata on its own line.
  expect(readFileSync(file, 'utf8')).toContain('"seed": 1208925819614629174706176,\n    "tag": "\\u003cb\\u003e"')

  // Markdown has no results, so `execution_count` and `outputs` go, while the id and the metadata
  // stay.
  await update(0, { cellType: 'markdown' })
  expect(readCells()[0]).toEqual({ cell_type: 'markdown', id: 'code-1', metadata, source: ['plot(2)'] })
  // Back as code, the cell gets empty results again. An empty text is stored as an empty list, not
  // as a list with one empty line.
  await update(0, { cellType: 'code', source: '' })
  expect(readCells()[0]).toEqual({ ...changed, source: [] })
  // A cell that had no outputs gains new members, so all are sorted by name. The attachments are
  // dropped.
  await update(1, { cellType: 'code' })
  expect(Object.keys(readCells()[1])).toEqual(['cell_type', 'execution_count', 'id', 'metadata', 'outputs', 'source'])
})

test('six agents add a cell each at the same time', async () => {
  // Appending needs no reading first. Each call reads the file anew once it holds the lock, so it
  // builds on the cells added before it.
  await Promise.all(Array.from({ length: 6 }, (_, index) => append(`print(${index})`, `s1__agent${index}`)))
  const cells: { id: string; source: string[] }[] = readCells()
  // Which agent comes first is not fixed, hence the sorting.
  expect(
    cells
      .slice(2)
      .flatMap(({ source }) => source)
      .toSorted(),
  ).toEqual([0, 1, 2, 3, 4, 5].map((n) => `print(${n})`))
  // Two cells from before and six new ones, with no id given twice.
  expect(new Set(cells.map(({ id }) => id)).size).toBe(8)
  expect(readFileSync(file, 'utf8')).toContain(notebookOf([plot, text]).split('\n ],')[0])
})

test('an older notebook stays one, and an empty one gets its first cell', async () => {
  // With no cell to copy the layout from, the first one is indented by what stands before the
  // notebook's own members, plus one more step.
  writeFileSync(file, notebookOf([], 4).replace('[\n  \n ]', '[]'))
  await append('1')
  await run({ operation: 'append_cell', cellType: 'markdown', source: 'Two' })
  const [first, second] = [
    '{\n   "cell_type": "code",\n   "execution_count": null,\n   "metadata": {},\n   "outputs": [],\n   "source": [\n    "1"\n   ]\n  }',
    '{\n   "cell_type": "markdown",\n   "metadata": {},\n   "source": [\n    "Two"\n   ]\n  }',
  ]
  expect(readFileSync(file, 'utf8')).toBe(notebookOf([first, second], 4))
})

test('no cell is changed whose place others may have moved', async () => {
  await expect(edit()).rejects.toThrow('Read the notebook first')
  await run({})
  await append('by another agent', 's1__other')
  // This agent's reading was already out of date, so its own change does not bring it up to date.
  await append('by this one')
  await expect(edit()).rejects.toThrow('Others have changed the notebook')
  // Whoever has looked at one cell alone knows nothing of the others.
  await run({ cellIndex: 1 })
  // The reading of the whole notebook is still the old one, and cell 0 has not been read alone.
  await expect(edit()).rejects.toThrow('Others have changed the notebook')
  await run({ cellIndex: 0 })
  // That somebody runs a cell moves none.
  writeFileSync(file, readFileSync(file, 'utf8').replace('"execution_count": 7', '"execution_count": 8'))
  // Both single readings match the state before this change, so they move along with it, and the
  // two edits below need no new reading.
  await append('by this one')
  await edit()
  await update(1, { source: '2' })
  expect(readCells().slice(0, 2)).toMatchObject([{ source: ['1'] }, { source: ['2'] }])
})

test('pictures are seen or named, and never read as text', async () => {
  const address = `data:image/png;base64,${PICTURE.repeat(2)}`
  const inText = `![cat](${address})`
  const page = { output_type: 'display_data', data: { 'text/html': `<img src="${address}">` } }
  const withPage = JSON.stringify({ cell_type: 'code', metadata: {}, outputs: [page], source: '' })
  // Pictures in four places: an output, an attachment, the text of a cell and a page of HTML in an
  // output.
  writeFileSync(file, notebookOf([plot, text, text.replace('# Cats', inText), withPage]))
  const overview = JSON.stringify(await run({}))
  expect(overview).not.toContain(PICTURE)
  expect(overview).toContain('[image/png, 1 kB]')
  expect(overview).toContain('[cat.png, image/png, 1 kB]')
  expect(overview).toContain('[embedded image/png 1]')

  const image = { type: 'image', mediaType: 'image/png', data: PICTURE }
  // Read alone by a model that takes images, the cell yields the picture itself, without the line
  // break that follows it in the file.
  expect(await run({ cellIndex: 0 }, 's1', { modelSupportsImages: true })).toEqual({
    cells: [
      { index: 0, id: 'code-1', cell_type: 'code', source: 'plot()\nshow()', execution_count: 7, outputs: [image] },
    ],
  })

  expect(await run({ cellIndex: 2 })).toMatchObject({ cells: [{ source: '![cat]([embedded image/png 1])' }] })
  // The agent writes back the short name it was shown, and the file gets the full address again.
  await update(2, { source: 'A cat: ![cat]([embedded image/png 1])' })
  expect(readCells()[2].source).toEqual([`A cat: ${inText}`])
})

test('a long notebook is read as its beginnings, and each cell alone', async () => {
  // 9 characters a thousand times over make 9,000 for each cell, so a hundred cells hold 900,000,
  // far above the limit expected below.
  const source = 'x = 1  # '.repeat(1_000)
  writeFileSync(file, notebookOf(Array.from({ length: 100 }, () => plot.replace('show()', source))))
  expect(JSON.stringify(await run({})).length).toBeLessThan(120_000)
  const cut = readText(await run({}), 99)
  // A text may also have been shortened by the engine, with a marker of its own. Writing either
  // back would lose the middle of the cell. The whole notebook has been read, so a missing reading
  // is not what refuses these.
  const cutByEngine = truncateMiddleByChars(source, 5_000, TRUNCATE_MARKER_DEFAULT)
  for (const part of [cut, cutByEngine]) {
    await expect(update(99, { source: part })).rejects.toThrow('only a part of cell 99')
  }
  expect(await run({ cellIndex: 99 })).toMatchObject({ cells: [{ index: 99, source: `plot()\n${source}` }] })
})

test.each<[string, Partial<Input>, string]>([
  ['above the project', { path: '../b.ipynb' }, 'outside the session workspace'],
  ['behind a link', { path: 'link.ipynb' }, 'outside the session workspace'],
  ['that is none', { path: 'a.txt' }, 'require a .ipynb file'],
  ['that is missing', { path: 'c.ipynb' }, 'ENOENT'],
  ['with a conflict', { path: 'conflict.ipynb' }, 'not valid JSON'],
  ['of an old format', { path: 'old.IPYNB' }, 'Jupyter can convert older ones'],
  ['without that cell', { cellIndex: 2 }, 'There is no cell 2. The notebook has 2'],
])('a notebook %s is refused', async (_, input, reason) => {
  writeFileSync(join(root, 'b.ipynb'), notebookOf([]))
  // The link itself lies inside the project, so only the check of the real path can refuse it.
  symlinkSync(join(root, 'b.ipynb'), join(project, 'link.ipynb'))
  // The file has to exist, or the missing path would be reported before the wrong ending.
  writeFileSync(join(project, 'a.txt'), notebookOf([]))
  writeFileSync(join(project, 'conflict.ipynb'), notebookOf([plot, `<<<<<<< HEAD\n${text}`]))
  // The ending is compared without regard to case, so this file gets as far as the check for a
  // list of cells.
  writeFileSync(join(project, 'old.IPYNB'), '{"worksheets": [], "nbformat": 3}')
  await expect(run(input)).rejects.toThrow(reason)
})

const callTool = (input: object) => ({ call: 'workspace_notebook', input: { path: 'a.ipynb', ...input } })

test('an agent finds the tool, reads also where it only plans, and writes where it may edit', async () => {
  const world = await openAgentWorld()
  const path = join(world.project, 'a.ipynb')
  writeFileSync(path, notebookOf([plot, text]))
  const change = { operation: 'update_cell', cellIndex: 1, source: '# Dogs' }
  // The `plan` turn loads the tool, reads and then tries a change; the `work` turn makes the same
  // change without reading again.
  world.server.play({
    plan: [
      { call: 'tool_search', input: { name: 'workspace_notebook', load: true } },
      callTool({ operation: 'read' }),
      callTool(change),
      'Done.',
    ],
    work: [callTool(change), 'Done.'],
  })
  const sessionId = await world.create('plan')
  await world.ask(sessionId, 'plan')
  // The first request carries no result yet, and the second only that of the tool search. The next
  // two hold the reading and the refusal.
  const [, read, refused] = world
    .asked()
    .slice(1)
    .map(({ turns }) => turns.at(-1)?.results[0]?.text)
  expect(read).toContain('plot()')
  expect(refused).toContain('Plan mode')
  expect(readFileSync(path, 'utf8')).toBe(notebookOf([plot, text]))
  await world.invoke('session:setMode', { sessionId, mode: 'auto' })
  await world.ask(sessionId, 'work')
  // The reading from the plan turn still counts, since the session is the same and the refused
  // change left the file as it was.
  expect(readFileSync(path, 'utf8')).toContain('# Dogs')
})

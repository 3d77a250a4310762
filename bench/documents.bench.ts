import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createWorkbook } from '../src/main/documents/office/createWorkbook.ts'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'
import { openApplication } from './services.ts'

const ROWS = 20_000
const HEADERS = ['Customer', 'Number', 'Sum', 'Day', 'State']
const FOLDERS = 100
const FILES_PER_FOLDER = 100
const ROUNDS = 9

export const title = 'Documents'

/** What people wait for who open a large workbook, write into it, and look for something else. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  const { invoke, createSession, close } = await openApplication(folder, 'http://127.0.0.1:1')
  try {
    await createSession()
    const folderPath = join(folder, 'project')
    const docs = join(folderPath, 'docs')
    for (let name = 0; name < FOLDERS; name++) {
      const path = join(docs, `${name}`)
      mkdirSync(path, { recursive: true })
      for (let file = 0; file < FILES_PER_FOLDER; file++) writeFileSync(join(path, `${file}.md`), `# Note ${file}\n`)
    }
    const rows = Array.from({ length: ROWS }, (_, row) => [`Customer ${row}`, row, row * 1.5, '2027-01-01', 'paid'])
    const workbook = await createWorkbook('Sales', [{ name: 'Sales', headers: HEADERS, rows }])
    const place = { folderPath, path: 'sales.xlsx' }
    writeFileSync(join(docs, place.path), workbook)

    let expectedDigest = ''
    const times = await timeByTurns(ROUNDS, {
      write: () => replaceFile(join(folder, 'bare.xlsx'), workbook),
      async open() {
        expectedDigest = (await invoke('documents:readSpreadsheet', place)).digest
      },
      async change(round) {
        const cells = [{ row: 1, column: 1, value: round + 0.5 }]
        await invoke('documents:writeSpreadsheet', { ...place, expectedDigest, sheets: [{ name: 'Sales', cells }] })
      },
      find: () => execFileSync('find', [docs, '-size', '-1'], { stdio: 'ignore' }),
      list: () => invoke('documents:list', { folderPath }),
    })
    return [
      {
        name: `a workbook of ${ROWS * HEADERS.length} cells until its rows are there`,
        value: times.open,
        unit: 'ms',
        goal: { under: 200 },
      },
      {
        name: 'a change of one of its cells',
        value: times.change,
        unit: 'ms',
        baseline: { name: 'write, flush and rename', value: times.write },
        goal: { under: 200 },
      },
      {
        name: `the list of ${FOLDERS * FILES_PER_FOLDER} documents`,
        value: times.list,
        unit: 'ms',
        baseline: { name: 'find', value: times.find },
        goal: { under: 300 },
      },
    ]
  } finally {
    await close()
    rmSync(folder, { recursive: true, force: true })
  }
}

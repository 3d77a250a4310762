/*
 * Measures two waits around artifacts: printing one as a PDF, and listing a thousand of them after
 * one has changed. Printing compares a new HtmlRenderer and one already in use with a browser
 * started from the command line. Listing goes through the whole application and is set against
 * merely reading the folder and the state of its files. Both work in one folder on disk, which is
 * removed at the end.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { findBrowser } from '@loomdesk/desktop-shell/browser'
import { HtmlRenderer } from '../src/main/artifacts/htmlRenderer.ts'
import { writeArtifactPackage } from '../src/main/artifacts/packages.ts'
import { LOOM_BASE_LAYOUT } from '../src/main/layouts/index.ts'
import { makeFolderOnDisk, type Measurement, median, time, timeByTurns } from './measure.ts'
import { openApplication } from './services.ts'

const ARTIFACTS = 1_000
const LIST_ROUNDS = 20
const PRINT_ROUNDS = 5

export const title = 'Artifacts'

/** What people wait for who export an artifact, or look at the list while an agent works on one. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    return [...(await measurePrinting(folder)), await measureList(folder)]
  } finally {
    // Node tries again when a file is still busy, as it can be shortly after a browser has ended.
    rmSync(folder, { recursive: true, maxRetries: 5 })
  }
}

async function measurePrinting(folder: string): Promise<Measurement[]> {
  const html = `<!doctype html><title>A report</title><style>@page { size: A4 }</style>
    ${'<h2>A part</h2><p>A line of text that somebody reads on paper.</p>'.repeat(200)}`
  const page = join(folder, 'report.html')
  writeFileSync(page, html)
  const warm = new HtmlRenderer({ crashDumpsDir: folder })
  try {
    // This print is not timed. It brings the renderer into use, so that `next` measures a later
    // PDF and not a first one.
    await warm.renderHtmlToPdf(html)
    const { first, next, bare } = await timeByTurns(PRINT_ROUNDS, {
      // Disposing of the renderer counts too, because the bare browser is also timed until its
      // process has ended.
      async first() {
        const renderer = new HtmlRenderer({ crashDumpsDir: folder })
        try {
          await renderer.renderHtmlToPdf(html)
        } finally {
          await renderer.dispose()
        }
      },
      next: () => warm.renderHtmlToPdf(html),
      bare: () => printWithBrowser(page, folder),
    })
    const baseline = { name: 'chromium --print-to-pdf', value: bare }
    return [
      {
        name: 'the first PDF, until its browser has ended',
        value: first,
        unit: 'ms',
        baseline,
        goal: { underTimes: 1.2 },
      },
      { name: 'the next PDF', value: next, unit: 'ms', baseline, goal: { underTimes: 0.5 } },
    ]
  } finally {
    await warm.dispose()
  }
}

/** With a profile that is new each time, as the application's own is. */
async function printWithBrowser(page: string, folder: string): Promise<void> {
  // Chromium refuses to run as root with its sandbox, so root gets --no-sandbox. On Windows getuid
  // does not exist, the call gives undefined and the flag is left out.
  await promisify(execFile)(findBrowser() ?? '', [
    '--headless',
    `--print-to-pdf=${join(folder, 'report.pdf')}`,
    `--user-data-dir=${join(folder, `profile-${randomUUID()}`)}`,
    '--no-first-run',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    page,
  ])
}

/** An agent changes one artifact after the other, and the panel reads the list anew. */
async function measureList(folder: string): Promise<Measurement> {
  // No model is asked.
  const { invoke, createSession, close } = await openApplication(folder, 'http://127.0.0.1:9')
  try {
    const sessionId = await createSession()
    const artifacts = join(folder, 'project', 'docs', 'artefactos')
    mkdirSync(artifacts, { recursive: true })
    for (let index = 0; index < ARTIFACTS; index++) {
      const fileName = `report-${index}.loomart`
      // The files go straight to disk and not through the application, which first hears of them
      // with the list below.
      writeFileSync(join(artifacts, fileName), await writeReport(fileName, index, sessionId))
    }
    // This list is not timed. It supplies the ids and digests for the updates, and the count shows
    // that all the files were accepted.
    const { items } = await invoke('artifacts:list', { sessionId })
    if (items.length !== ARTIFACTS) throw new Error(`${items.length} artifacts are listed.`)

    const listing: number[] = []
    const reading: number[] = []
    // Takes 20 different artifacts and changes each once, so the digest from the first list still
    // fits its file. A second change to the same one would need the digest that the first had
    // produced.
    for (const { id: artifactId, digest: expectedDigest } of items.slice(0, LIST_ROUNDS)) {
      // The change itself stays outside the clock.
      await invoke('artifacts:update', { sessionId, artifactId, expectedDigest, title: 'Another title' })
      listing.push(await time(() => invoke('artifacts:list', { sessionId })))
      // Reads the names and asks for the state of all files at once, without opening any. This is
      // about the least that noticing a change on disk takes.
      reading.push(
        await time(async () => {
          await Promise.all((await readdir(artifacts)).map((name) => stat(join(artifacts, name))))
        }),
      )
    }
    return {
      name: `the list of ${ARTIFACTS} artifacts after one has changed`,
      value: median(listing),
      unit: 'ms',
      baseline: { name: 'the sizes and times of the files', value: median(reading) },
      goal: { under: 50 },
    }
  } finally {
    await close()
  }
}

function writeReport(fileName: string, index: number, sessionId: string): Promise<Uint8Array> {
  // The index serves as the creation time in milliseconds, so each report has its own and every
  // run writes the same ones.
  const manifest = {
    version: 1 as const,
    id: `report-${index}`,
    titulo: `Report ${index}`,
    dueño: { tipo: 'sesion' as const, sessionId, projectId: null },
    diseño: null,
    categoria: null,
    exportaciones: [],
    creadoPor: 'agente',
    creado: new Date(index).toISOString(),
  }
  return writeArtifactPackage({ manifest, content: '<p>Text</p>', ...LOOM_BASE_LAYOUT, assets: new Map() }, fileName)
}

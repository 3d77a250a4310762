import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gitService } from '../src/main/git/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import { Desktop } from './desktop.ts'
import { makeFolderOnDisk, type Measurement, median, timeByTurns } from './measure.ts'

const FILES = 100_000
const LINES = 40_000

export const title = "What git knows of a session's folder"

export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    return [...(await measureStatus(join(folder, 'large'))), ...(await measureDiff())]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

async function measureStatus(folder: string): Promise<Measurement[]> {
  const names = Array.from({ length: FILES }, (_, index) => `part${index % 1000}/file${index}.txt`)
  for (let part = 0; part < 1000; part++) mkdirSync(join(folder, `part${part}`), { recursive: true })
  for (const name of names) writeFileSync(join(folder, name), name)
  const git = commitAll(folder)
  for (const name of names.slice(0, 10)) writeFileSync(join(folder, name), 'changed')
  writeFileSync(join(folder, 'new.txt'), 'new')
  const { own, bare, changes } = await timeByTurns(9, {
    own: () => gitService.status(folder),
    bare: () => git('status'),
    changes: () => gitService.listChanges(folder),
  })
  const baseline = { name: '`git status`', value: bare }
  return [
    { name: 'the state of a folder of 100,000 files', value: own, unit: 'ms', baseline, goal: { underTimes: 1.5 } },
    { name: 'the list of what has changed there', value: changes, unit: 'ms', baseline },
  ]
}

async function measureDiff(): Promise<Measurement[]> {
  buildWhenStale()
  const desktop = new Desktop()
  try {
    await desktop.furnish({ sessions: 1, providers: 1, modelServer: 'http://127.0.0.1:9/v1', messages: [] })
    writeFileSync(join(desktop.folder, '.gitignore'), '*\n!long.ts\n')
    commitAll(desktop.folder, '--allow-empty')
    const lines = Array.from({ length: LINES }, (_, index) => `export const a${index} = ${index} // a line of code\n`)
    writeFileSync(join(desktop.folder, 'long.ts'), lines.join(''))
    const { page, close } = await desktop.start()
    const times: number[] = []
    for (let round = 0; round < 9; round++) {
      // Otherwise the page would be there again.
      await page.evaluate(() => localStorage.clear())
      await page.reload()
      const button = page.getByRole('button', { name: '1 changed file' })
      await button.waitFor()
      times.push(await button.evaluate(timeFirstLines))
    }
    await close()
    return [
      {
        name: 'the first lines of 40,000 that have changed',
        value: median(times),
        unit: 'ms',
        goal: { under: 300 },
      },
    ]
  } finally {
    await desktop.remove()
  }
}

/** On the page: from the press to the picture that has them. */
function timeFirstLines(button: SVGElement | HTMLElement): Promise<number> {
  const start = performance.now()
  return new Promise((resolve) => {
    const look = () => {
      if (!document.querySelector('[data-row^="+1:"]')) requestAnimationFrame(look)
      else requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)))
    }
    if (button instanceof HTMLElement) button.click()
    look()
  })
}

/** Answers what runs git there. */
function commitAll(folder: string, ...options: string[]) {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { cwd: folder })
  git('init', '--quiet')
  git('add', '--all')
  git('commit', '--quiet', '--message=First', ...options)
  return git
}

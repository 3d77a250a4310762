import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectRoot } from './process.ts'

const stampFile = join(projectRoot, 'dist', 'sources.sha256')

/** Builds the application unless `dist` already holds the build of these very sources. */
export function buildWhenStale(): void {
  const sources = findNewSources()
  if (sources !== undefined) build(sources)
}

/** Answers what tells the sources from those of the build in `dist`. Nothing when they are the same. */
export function findNewSources(): string | undefined {
  const sources = fingerprint([
    'src',
    'packages',
    'vite.config.ts',
    'package.json',
    'package-lock.json',
    'tools/bundles.ts',
    'tools/pdfFiles.ts',
  ])
  return existsSync(stampFile) && readFileSync(stampFile, 'utf8') === sources ? undefined : sources
}

export function build(sources: string): void {
  console.log('Building…')
  // In a process of its own: a start without a build has nothing to load for it, and people get the same build from a test.
  const { status } = spawnSync(process.execPath, [join(projectRoot, 'tools', 'bundles.ts')], {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  })
  if (status !== 0) throw new Error('The application could not be built.')
  writeFileSync(stampFile, sources)
}

/**
 * A digest over path, size and time of every file: a few milliseconds, where reading them all would take longer. Every start
 * waits for it.
 */
function fingerprint(paths: readonly string[]): string {
  const hash = createHash('sha256')
  for (const path of paths.flatMap((name) => filesBelow(projectRoot + name))) {
    const { size, mtimeMs } = statSync(path)
    hash.update(`${path}\n${size}\n${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

/** The files that can be in the build. Node.js's own recursion and the joining of paths would take twice as long. */
function filesBelow(path: string): string[] {
  if (statSync(path).isFile()) return [path]
  return readdirSync(path, { withFileTypes: true }).flatMap((entry) => {
    const entryPath = `${path}/${entry.name}`
    if (entry.isDirectory()) return entry.name === 'node_modules' ? [] : filesBelow(entryPath)
    return isTest.test(entry.name) ? [] : entryPath
  })
}

const isTest = /\.test\.tsx?$/

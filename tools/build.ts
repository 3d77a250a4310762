import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build, type InlineConfig } from 'vite'
import { projectRoot } from './process.ts'

const stampFile = join(projectRoot, 'dist', 'sources.sha256')

/** The main process as one file: loading its modules one by one takes ten times as long. */
export const mainProcess: InlineConfig = {
  configFile: false,
  root: projectRoot,
  logLevel: 'warn',
  ssr: { noExternal: true },
  build: {
    ssr: true,
    target: 'node24',
    outDir: 'dist/main',
    emptyOutDir: true,
    sourcemap: true,
    rolldownOptions: {
      // Worker threads start from files beside the main one.
      input: {
        main: 'src/main/main.ts',
        fileIndexWorker: 'packages/engine-core/src/workspace-index/fileIndexWorker.ts',
      },
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
}

/** What runs in the window before the page: one classic script. */
export const bridgeScript: InlineConfig = {
  configFile: false,
  root: projectRoot,
  logLevel: 'warn',
  build: {
    outDir: 'dist/bridge',
    emptyOutDir: true,
    lib: { entry: 'src/preload/index.ts', formats: ['iife'], name: 'bridge', fileName: () => 'bridge.js' },
  },
}

/** Builds the application unless `dist` already holds the build of these very sources. */
export async function buildWhenStale(): Promise<void> {
  const sources = fingerprint(['src', 'packages', 'vite.config.ts', 'package-lock.json', 'tools/build.ts'])
  if (existsSync(stampFile) && readFileSync(stampFile, 'utf8') === sources) return
  console.log('Building…')
  const page: InlineConfig = { configFile: join(projectRoot, 'vite.config.ts'), logLevel: 'warn' }
  await Promise.all([build(mainProcess), build(bridgeScript), build(page)])
  writeFileSync(stampFile, sources)
}

/** A digest over path, size and time of every file: a few milliseconds, where reading them all would take longer. */
function fingerprint(paths: readonly string[]): string {
  const hash = createHash('sha256')
  for (const path of paths.flatMap(filesBelow)) {
    const { size, mtimeMs } = statSync(path)
    hash.update(`${path}\n${size}\n${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

function filesBelow(path: string): string[] {
  const full = join(projectRoot, path)
  if (statSync(full).isFile()) return [full]
  return readdirSync(full, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.includes('node_modules'))
    .map((entry) => join(entry.parentPath, entry.name))
}

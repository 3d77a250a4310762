import { cpSync, globSync } from 'node:fs'
import { basename, join } from 'node:path'
import { build, type InlineConfig, type Plugin } from 'vite'
import { projectRoot } from './process.ts'

/** Agents read skills as files. */
const skillFiles: Plugin = {
  name: 'skill-files',
  writeBundle({ dir }) {
    cpSync(join(projectRoot, 'src/main/instructions/skills'), join(dir!, 'skills'), { recursive: true })
  },
}

/** Packages with programs of their own, which no bundle can hold. */
export const packagesWithPrograms = ['@lydell/node-pty', 'clipboardy', 'sharp', 'trash', 'typescript']

/** The main process as one file: loading its modules one by one takes ten times as long. */
export const mainProcess: InlineConfig = {
  configFile: false,
  root: projectRoot,
  logLevel: 'warn',
  plugins: [skillFiles],
  ssr: { noExternal: true, external: packagesWithPrograms },
  build: {
    ssr: true,
    target: 'node24',
    outDir: 'dist/main',
    emptyOutDir: true,
    sourcemap: true,
    rolldownOptions: {
      input: { main: 'src/main/main.ts', ...findPrograms() },
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
}

/** What the main process starts as worker threads and child processes, by the name of the file beside the main one. */
function findPrograms(): Record<string, string> {
  const files = globSync(['src/main/**/*.process.ts', 'packages/*/src/**/*.process.ts'], { cwd: projectRoot })
  const programs = Object.fromEntries(files.map((file) => [basename(file, '.ts'), file]))
  if (Object.keys(programs).length < files.length) throw new Error(`Two programs have one name: ${files.join(', ')}`)
  return programs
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

const page: InlineConfig = { configFile: join(projectRoot, 'vite.config.ts'), logLevel: 'warn' }

if (import.meta.main) await Promise.all([mainProcess, bridgeScript, page].map((bundle) => build(bundle)))

import { join } from 'node:path'
import { build, type InlineConfig } from 'vite'
import { projectRoot } from './process.ts'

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

const page: InlineConfig = { configFile: join(projectRoot, 'vite.config.ts'), logLevel: 'warn' }

if (import.meta.main) await Promise.all([mainProcess, bridgeScript, page].map((bundle) => build(bundle)))

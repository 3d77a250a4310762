import { extname } from 'node:path'

/**
 * Where a worker thread or a child process starts: `<name>.process.ts` beside the module that asks, which hands in its
 * `import.meta.url`. The build puts all of them beside the main process.
 */
export function locateProgram(name: string, moduleUrl: string): URL {
  return new URL(`${name}.process${extname(moduleUrl)}`, moduleUrl)
}

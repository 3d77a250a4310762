import { join } from 'node:path'

let dataDir: string | undefined

/** Says where the engine keeps its data. Whoever starts the engine calls it first. */
export function setEngineDataDir(path: string): void {
  dataDir = path
}

/** The folder of the engine's databases. */
export function resolveDbDataDir(): string {
  if (dataDir === undefined) throw new Error('The data directory of the engine has not been set.')
  return dataDir
}

/** Holds one folder for each session, named by its id. */
export function resolveSessionDataDir(): string {
  return join(resolveDbDataDir(), 'sessions')
}

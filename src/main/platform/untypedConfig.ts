/*
 * Reads and changes `config.json` by plain string keys, without a schema. Every call goes through
 * `getFile`, which works out the path anew and keeps one `ConfigFile` for each path, so a changed
 * data directory takes effect at once.
 */
import type { JsonObject } from '@loomdesk/engine-shared'
import { ConfigFile } from './configFile.ts'
import { getDataPath } from './dataDir.ts'

const files = new Map<string, ConfigFile>()

export function getConfig(): JsonObject
export function getConfig(key: string): unknown
export function getConfig(key?: string): unknown {
  const config = getFile().read()
  if (key === undefined) return config
  return Object.hasOwn(config, key) ? config[key] : undefined
}

export async function setConfig(key: string, value: unknown): Promise<void> {
  // `void` keeps the assigned value from becoming the mutation's result.
  await mutateConfig((config) => void (config[key] = value))
}

export async function mutateConfig<T>(mutation: (config: Record<string, unknown>) => T | Promise<T>): Promise<T> {
  let result: T
  await getFile().mutate(async (config) => void (result = await mutation(config)))
  return result!
}

function getFile(): ConfigFile {
  const path = getDataPath('config.json')
  const file = files.get(path) ?? new ConfigFile(path)
  files.set(path, file)
  return file
}

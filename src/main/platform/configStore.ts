// The settings that the person and the application chose, in `config.json`. The logger reads its level here while it is
// being made, so nothing in this module may log.

import { readFileSync, statSync } from 'node:fs'
import { isRecord, type JsonObject } from '@loomdesk/engine-shared'
import { type JsonCorruption, readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { CONFIG_VERSION_KEY, CURRENT_CONFIG_VERSION, migrateConfig } from './configMigrations.ts'
import { getDataPath } from './dataDir.ts'
import { assertNotManaged } from './managedPolicy.ts'

/**
 * The value of a setting, or the whole configuration. What it answers is frozen, because all callers share it: copy it
 * before changing it.
 */
export function getConfig(): JsonObject
export function getConfig(key: string): unknown
export function getConfig(key?: string): unknown {
  const config = readMemory()
  if (key === undefined) return config
  return Object.hasOwn(config, key) ? config[key] : undefined
}

/** Stores a setting; `undefined` removes it. Fails when the person's organisation imposes the setting. */
export async function setConfig(key: string, value: unknown): Promise<void> {
  await mutateConfig((config) => {
    assertNotManaged(key, config)
    config[key] = value
  })
}

/**
 * Changes the configuration while no other writer of any process can. The mutation gets a copy of its own; when it
 * throws, nothing is written. Answers what the mutation returns.
 */
export function mutateConfig<T>(mutation: (config: Record<string, unknown>) => T | Promise<T>): Promise<T> {
  const file = getConfigPath()
  return withFileLock(file, async () => {
    refuseFutureVersion(file)
    // Not the memory copy: two quick writes of another process can leave a file that looks like the one it was read from.
    const config = readConfigFile(file)
    const result = await mutation(config)
    writeJsonAtomic(file, { ...config, [CONFIG_VERSION_KEY]: CURRENT_CONFIG_VERSION }, 2)
    return result
  })
}

interface MemoryCopy {
  path: string
  mtimeMs: number
  size: number
  ino: number
  config: JsonObject
}

let memoryCopy: MemoryCopy | undefined

/** The current configuration. It is parsed again only when the file has changed, by whichever process. */
function readMemory(): JsonObject {
  const path = getConfigPath()
  const file = statSync(path, { throwIfNoEntry: false })
  if (!file) {
    memoryCopy = undefined
    return deepFreeze(readConfigFile(path))
  }
  const { mtimeMs, size, ino } = file
  const current =
    memoryCopy?.path === path && memoryCopy.mtimeMs === mtimeMs && memoryCopy.size === size && memoryCopy.ino === ino
  if (!memoryCopy || !current) memoryCopy = { path, mtimeMs, size, ino, config: deepFreeze(readConfigFile(path)) }
  return memoryCopy.config
}

/** Throws when a newer build wrote the file: this one would lose what it doesn't understand. */
function refuseFutureVersion(file: string): void {
  const version = readVersionOf(file)
  if (Number.isInteger(version) && Number(version) > CURRENT_CONFIG_VERSION) {
    throw new Error(
      `${file} fue escrito por una version mas nueva de loomdesk (esquema ${String(version)}; esta copia solo entiende ` +
        `hasta ${CURRENT_CONFIG_VERSION}). No se toca el fichero. Actualiza esta instalacion antes de seguir — si ` +
        'tienes una copia empaquetada vieja en /Applications conviviendo con una de desarrollo mas nueva, esa es la ' +
        'causa mas probable.',
    )
  }
}

function readVersionOf(file: string): unknown {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(content) ? content[CONFIG_VERSION_KEY] : undefined
  } catch {
    return undefined
  }
}

function getConfigPath(): string {
  return getDataPath('config.json')
}

function readConfigFile(path: string): Record<string, unknown> {
  const content = readJsonFile(path, { fallback: {}, validate: isRecord, onCorrupt: warnOfCorruption })
  return migrateConfig(content)
}

function warnOfCorruption({ preservedPath }: JsonCorruption): void {
  // A file that could not be kept makes the reading itself fail.
  if (preservedPath === null) return
  process.emitWarning(`The settings were damaged and start anew. What the file held is kept in ${preservedPath}.`)
}

function deepFreeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  for (const member of Object.values(value)) deepFreeze(member)
  return Object.freeze(value)
}

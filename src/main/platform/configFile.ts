import { readFileSync, statSync } from 'node:fs'
import { isRecord, type JsonObject } from '@loomdesk/engine-shared'
import { type JsonCorruption, readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { CONFIG_VERSION_KEY, CURRENT_CONFIG_VERSION, migrateConfig } from './configMigrations.ts'

interface Copy {
  mtimeMs: number
  size: number
  ino: number
  config: JsonObject
}

/**
 * The settings on the disk, which other processes read and write, too. The logger reads its level here before there is a log,
 * so nothing in here may log.
 */
export class ConfigFile {
  readonly #path: string
  #copy: Copy | undefined

  constructor(path: string) {
    this.#path = path
  }

  /** Frozen, and the same object until the file changes. It is parsed only then. */
  read(): JsonObject {
    const file = statSync(this.#path, { throwIfNoEntry: false })
    const { mtimeMs, size, ino } = file ?? { mtimeMs: 0, size: 0, ino: 0 }
    const copy = this.#copy
    if (copy?.mtimeMs === mtimeMs && copy.size === size && copy.ino === ino) return copy.config
    const config = deepFreeze(this.#parse())
    this.#copy = { mtimeMs, size, ino, config }
    return config
  }

  /**
   * Changes the configuration while no other writer of any process can. The mutation gets a copy of its own; when it throws,
   * nothing is written.
   */
  async mutate(mutation: (config: Record<string, unknown>) => void | Promise<void>): Promise<void> {
    await withFileLock(this.#path, async () => {
      refuseFutureVersion(this.#path)
      // Not the copy: two quick writes of another process can leave a file that looks like the one it was read from.
      const config = this.#parse()
      await mutation(config)
      writeJsonAtomic(this.#path, { ...config, [CONFIG_VERSION_KEY]: CURRENT_CONFIG_VERSION }, 2)
    })
  }

  #parse(): Record<string, unknown> {
    const content = readJsonFile(this.#path, { fallback: {}, validate: isRecord, onCorrupt: warnOfCorruption })
    return migrateConfig(content)
  }
}

/** Throws when a newer build wrote the file: this one would lose what it doesn't understand. */
function refuseFutureVersion(file: string): void {
  const { [CONFIG_VERSION_KEY]: version, language } = readAnyVersion(file)
  if (Number.isInteger(version) && Number(version) > CURRENT_CONFIG_VERSION) {
    if (language === 'en') {
      throw new Error(`${file} was written by a newer LoomDesk, and stays as it is. Update this copy before you go on.`)
    }
    throw new Error(
      `${file} fue escrito por una version mas nueva de loomdesk (esquema ${String(version)}; esta copia solo entiende ` +
        `hasta ${CURRENT_CONFIG_VERSION}). No se toca el fichero. Actualiza esta instalacion antes de seguir — si ` +
        'tienes una copia empaquetada vieja en /Applications conviviendo con una de desarrollo mas nueva, esa es la ' +
        'causa mas probable.',
    )
  }
}

function readAnyVersion(file: string): Record<string, unknown> {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(content) ? content : {}
  } catch {
    return {}
  }
}

function warnOfCorruption({ preservedPath }: JsonCorruption): void {
  // A file that could not be kept makes the reading itself fail.
  if (preservedPath === null) return
  process.emitWarning(`The settings were damaged and start anew. What the file held is kept in ${preservedPath}.`)
}

export function deepFreeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  for (const member of Object.values(value)) deepFreeze(member)
  return Object.freeze(value)
}

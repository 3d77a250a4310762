import { statSync } from 'node:fs'
import { deepFreeze, isRecord, type JsonObject } from '@loomdesk/engine-shared'
import { type FileDamage, StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { CONFIG_VERSION_KEY, CURRENT_CONFIG_VERSION, migrateConfig } from './configMigrations.ts'

interface Copy {
  mtimeMs: number
  size: number
  ino: number
  config: JsonObject
}

/** The settings could not be read when they were needed first. */
export interface ConfigDamage {
  /** Where the damaged file is. */
  preservedPath: string
  /** No setting holds any more. Otherwise they are as they were known last. */
  startsAnew: boolean
}

/** The settings on the disk, which people and other processes read and write, too. */
export class ConfigFile {
  readonly #path: string
  readonly #file: StoredFile<Record<string, unknown>>
  #copy: Copy | undefined
  #damage: ConfigDamage | undefined

  constructor(path: string) {
    this.#path = path
    this.#file = new StoredFile(path, {
      schema: z.custom<Record<string, unknown>>(isRecord).transform((config) => {
        refuseForeignVersion(path, config)
        return migrateConfig(config)
      }),
      empty: migrateConfig({}),
      survivesRemoval: true,
      backupPath: `${path}.last-good`,
      onDamage: (damage) => this.#reportDamage(damage),
    })
  }

  get damage(): ConfigDamage | undefined {
    return this.#damage
  }

  /** Frozen, and the same object until the file changes. It is parsed only then. */
  read(): JsonObject {
    const file = statSync(this.#path, { throwIfNoEntry: false })
    const { mtimeMs, size, ino } = file ?? { mtimeMs: 0, size: 0, ino: 0 }
    const copy = this.#copy
    if (copy?.mtimeMs === mtimeMs && copy.size === size && copy.ino === ino) return copy.config
    const config = deepFreeze(this.#file.read())
    this.#copy = { mtimeMs, size, ino, config }
    return config
  }

  /**
   * Changes the configuration while no other writer of any process can. The mutation gets a copy of its own; when it throws,
   * nothing is written.
   */
  async mutate(mutation: (config: Record<string, unknown>) => void | Promise<void>): Promise<void> {
    await this.#file.change(async (config) => {
      await mutation(config)
      return config
    })
  }

  #reportDamage({ preservedPath, startsAnew }: FileDamage): void {
    // A file that could not be kept makes the reading itself fail.
    if (preservedPath === null) return
    if (!this.#copy) this.#damage = { preservedPath, startsAnew }
    const outcome = startsAnew ? 'start anew' : 'go on as they were'
    process.emitWarning(`The settings were damaged and ${outcome}. What the file held is kept in ${preservedPath}.`)
  }
}

/** Throws when a newer build wrote the file: this one would lose what it doesn't understand. */
function refuseForeignVersion(file: string, config: JsonObject): void {
  const { [CONFIG_VERSION_KEY]: version = CURRENT_CONFIG_VERSION, language } = config
  const isEnglish = language === 'en'
  if (!Number.isInteger(version) || Number(version) < 1) {
    const [line, current] = [`"${CONFIG_VERSION_KEY}": ${JSON.stringify(version)}`, CURRENT_CONFIG_VERSION]
    throw new Error(
      isEnglish
        ? `${file} says ${line}, which is no version. Write ${current} in its place, and start again.`
        : `${file} dice ${line}, que no es una versión. Escribe ${current} en su lugar y vuelve a empezar.`,
    )
  }
  if (Number(version) <= CURRENT_CONFIG_VERSION) return
  if (isEnglish) {
    throw new Error(`${file} was written by a newer LoomDesk, and stays as it is. Update this copy before you go on.`)
  }
  throw new Error(
    `${file} fue escrito por una version mas nueva de loomdesk (esquema ${String(version)}; esta copia solo entiende ` +
      `hasta ${CURRENT_CONFIG_VERSION}). No se toca el fichero. Actualiza esta instalacion antes de seguir — si ` +
      'tienes una copia empaquetada vieja en /Applications conviviendo con una de desarrollo mas nueva, esa es la ' +
      'causa mas probable.',
  )
}

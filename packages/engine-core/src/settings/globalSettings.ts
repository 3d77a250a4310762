import { statSync } from 'node:fs'
import { captureTelemetryOptOut, type TelemetryService } from '@loomdesk/engine-shared'
import { readJsonInPlace, withFileLockSync, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

/** What others keep in the file stays there. */
const GlobalSettingsSchema = z.looseObject({
  /** The person refuses reports about the use of the engine. */
  telemetryOptOut: z.boolean().optional(),
})

export type GlobalSettings = z.infer<typeof GlobalSettingsSchema>

interface GlobalSettingsFileOptions {
  /** Told when the person refuses reports. */
  telemetry?: Pick<TelemetryService, 'capture'>
}

/**
 * The switches that apply to every session of a person. Several processes may change the file. One that cannot be read stays as
 * it is: begun anew, it would have forgotten what the person has refused.
 */
export class GlobalSettingsFile {
  readonly #path: string
  readonly #options: GlobalSettingsFileOptions
  #cached: { mtimeMs: number; size: number; value: Readonly<GlobalSettings> } | undefined

  constructor(path: string, options: GlobalSettingsFileOptions = {}) {
    this.#path = path
    this.#options = options
  }

  /** Cheap enough to be asked for each report: the file is read when it has changed. */
  read(): Readonly<GlobalSettings> {
    const { mtimeMs = 0, size = 0 } = statSync(this.#path, { throwIfNoEntry: false }) ?? {}
    if (this.#cached?.mtimeMs !== mtimeMs || this.#cached.size !== size) {
      this.#cached = { mtimeMs, size, value: Object.freeze(this.#load()) }
    }
    return this.#cached.value
  }

  /** No other process can change the file meanwhile. Answers what is stored now. */
  change(change: (settings: Readonly<GlobalSettings>) => GlobalSettings): GlobalSettings {
    return withFileLockSync(this.#path, () => {
      const previous = this.#load()
      const settings = GlobalSettingsSchema.parse(change(previous))
      if (settings.telemetryOptOut && !previous.telemetryOptOut) captureTelemetryOptOut(this.#options.telemetry)
      writeJsonAtomic(this.#path, settings, 2)
      this.#cached = undefined
      return settings
    })
  }

  #load(): GlobalSettings {
    const reading = readJsonInPlace(this.#path)
    if (reading.state === 'missing') return {}
    if (reading.state === 'corrupt') {
      throw new Error(`Global settings file at ${this.#path} is unreadable and was not reset.`, {
        cause: reading.error,
      })
    }
    const { data, error } = GlobalSettingsSchema.safeParse(reading.value)
    if (data) return data
    const problem = 'does not contain a settings object and was not reset.'
    throw new Error(`Global settings file at ${this.#path} ${problem}`, { cause: error })
  }
}

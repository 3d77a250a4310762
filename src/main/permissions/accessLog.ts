import type { PermissionCode } from '@loomdesk/access'

/** One check of a permission. */
export interface AccessLogEntry {
  /** When, as ISO 8601. */
  at: string
  permission: PermissionCode
  sessionId: string | null
  allowed: boolean
  actorId: string | null
  role: string | null
  organizationId: string | null
}

interface AccessLogFile {
  entries: AccessLogEntry[]
}

interface Needs {
  getDataPath: (name: string) => string
  readJsonFile: (
    path: string,
    options: {
      fallback: AccessLogFile
      validate: (value: unknown) => value is AccessLogFile
      onCorrupt: (corruption: { error: Error }) => void
    },
  ) => AccessLogFile
  writeJsonAtomic: (path: string, value: AccessLogFile) => void
  withFileLock: (path: string, section: () => void) => Promise<void>
  logger: { error: (context: object, message: string) => void }
  now: () => Date
}

const MAX_ENTRIES = 1000

/** Keeps the last permission checks in `access-log.json`, the oldest first. */
export class AccessLog {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Never fails: on a full disk the person must still be able to delete things. */
  async record(check: Omit<AccessLogEntry, 'at'>): Promise<void> {
    const { getDataPath, withFileLock, writeJsonAtomic, logger, now } = this.#needs
    const entry = { at: now().toISOString(), ...check }
    const path = getDataPath('access-log.json')
    try {
      await withFileLock(path, () => {
        const { entries } = this.#read(path)
        writeJsonAtomic(path, { entries: [...entries, entry].slice(-MAX_ENTRIES) })
      })
    } catch (error) {
      logger.error({ err: error, ...entry }, 'A permission check could not be recorded')
    }
  }

  /** The oldest first. Fails when the file is damaged: an empty list would say that nobody was ever checked. */
  readAccessLog(): AccessLogEntry[] {
    const path = this.#needs.getDataPath('access-log.json')
    const refuse = ({ error }: { error: Error }) => {
      const fault =
        error instanceof SyntaxError
          ? `no es JSON válido (${path}): ${error.message}`
          : `tiene una forma inesperada (${path})`
      throw new Error(`El historial de permisos ${fault}`, { cause: error })
    }
    const options = { fallback: { entries: [] }, validate: isAccessLogFile, onCorrupt: refuse }
    return this.#needs.readJsonFile(path, options).entries
  }

  #read(path: string): AccessLogFile {
    return this.#needs.readJsonFile(path, {
      fallback: { entries: [] },
      validate: isAccessLogFile,
      onCorrupt: (corruption) => this.#needs.logger.error(corruption, 'The access log is unreadable; a new one begins'),
    })
  }
}

function isAccessLogFile(value: unknown): value is AccessLogFile {
  return typeof value === 'object' && value !== null && 'entries' in value && Array.isArray(value.entries)
}

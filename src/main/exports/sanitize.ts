import { createTextRedactor } from '@loomdesk/engine-core/artifacts'
import { isRecord } from '@loomdesk/engine-shared'
import { strikeOutSecrets } from '../secrets/index.ts'

/** The members that are left out: an import could take them for a place on its computer, or for a right. */
const OMITTED_KEYS =
  /^(?:cwd|path|workspace|workspace[_-]?root|(?:project[_-]?)?memory(?:[a-z_].*)?|permissions?|permission[_-]?grants?|grants?|authorization)$/i
const REDACTED_KEYS = /password|passwd|token|api[_-]?key|secret|credential|bearer/i
const COUNTED_KEYS = /tokens/i
const MANIFEST_PATH_KEY = /(?:^|[_-])(?:path|file|dir|directory|root)(?:$|[_-])/i

const MARKER = '[REDACTED]'

/** Copies what may leave the machine. `secrets` are the keys that the application knows. */
export class Sanitizer {
  readonly #redact: (text: string) => string
  readonly #seen = new Set<object>()
  excludedPictureCount = 0

  constructor(secrets: readonly string[]) {
    this.#redact = createTextRedactor(secrets)
  }

  sanitizeText(text: string): string {
    return strikeOutSecrets(this.#redact(text))
  }

  /** Cleans a value. Nothing when the member has to go. */
  sanitizeValue(value: unknown, key = ''): unknown {
    return this.#sanitize(value, key, (member, name) => this.sanitizeValue(member, name))
  }

  /** Cleans what the engine notes of a session, which names more places. */
  sanitizeManifest(value: unknown, key = ''): unknown {
    if (MANIFEST_PATH_KEY.test(key)) return undefined
    return this.#sanitize(value, key, (member, name) => this.sanitizeManifest(member, name))
  }

  #sanitize(value: unknown, key: string, sanitizeMember: (member: unknown, name?: string) => unknown): unknown {
    if (OMITTED_KEYS.test(key)) return undefined
    const isCount = typeof value === 'number' && COUNTED_KEYS.test(key)
    if (REDACTED_KEYS.test(key) && !isCount) return MARKER
    if (typeof value === 'string') return this.sanitizeText(value)
    if (typeof value !== 'object' || value === null) return value
    if (this.#seen.has(value)) return '[REDACTED CIRCULAR]'
    this.#seen.add(value)
    if (Array.isArray(value)) return value.map((member: unknown) => sanitizeMember(member))
    if (isRecord(value) && isPicture(value)) {
      this.excludedPictureCount += 1
      const { data: _, ...rest } = value
      return { ...rest, excludedReason: 'picture-not-exportable' }
    }
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, sanitizeMember(member, name)]))
  }
}

/** Empties the pictures of a conversation. They stay behind anyway, and to hand them to the thread would stop all others. */
export function emptyPictures(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(emptyPictures)
  if (isRecord(value) && isPicture(value)) return { ...value, data: '' }
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, emptyPictures(member)]))
}

/** Blocks of ours name a `mediaType`, those of MCP tools a `mimeType`. */
function isPicture(value: Record<string, unknown>): boolean {
  return typeof value.data === 'string' && typeof (value.mediaType ?? value.mimeType) === 'string'
}

import { formatError } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'

export type DocumentErrorCode =
  | 'not_found'
  | 'io_error'
  | 'invalid_path'
  /** The path, or a link on it, leads out of the library or into the folder of the artifacts. */
  | 'outside_root'
  | 'invalid_operation'
  /** The file is no longer what the writer has read. */
  | 'conflict'
  | 'already_exists'
  /** The library has no folder on this computer. */
  | 'project_path_missing'
  | 'docs_not_directory'

interface Shown {
  /** The key of the text in the person's language, with its parameters. What only agents can ask for has none. */
  key?: string | undefined
  params?: Record<string, unknown>
  cause?: unknown
}

export class DocumentServiceError extends Error {
  readonly code: DocumentErrorCode
  override readonly name = 'DocumentServiceError'

  constructor(code: DocumentErrorCode, message: string, { key, params, cause }: Shown = {}) {
    super(key === undefined ? message : localizedText(message, key, params), { cause })
    this.code = code
  }
}

/** What the file system refuses, by what was about to happen. */
const operations = {
  leer: 'read',
  'leer antes de escribir': 'read',
  escribir: 'written',
  'validar la ruta': 'checked',
  'comprobar la carpeta docs': 'checked',
  'crear la carpeta docs': 'created',
  adjuntar: 'attached',
  crear: 'created',
  mover: 'moved',
  borrar: 'deleted',
} as const

/** Says of a failure of the file system what it kept from happening. */
export function errorFrom(error: unknown, operation: keyof typeof operations, target: string): Error {
  if (error instanceof DocumentServiceError) return error
  if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return missingDocument(target, error)
  const reason = formatError(error)
  return new DocumentServiceError('io_error', `No se pudo ${operation} ${target}: ${reason}`, {
    key: `documentFailures.not.${operations[operation]}`,
    params: { path: target, reason },
    cause: error,
  })
}

export function missingDocument(path: string, cause?: unknown): DocumentServiceError {
  return new DocumentServiceError('not_found', `No existe ${path}`, { key: 'files.missing', params: { path }, cause })
}

export function invalidOperation(
  message: string,
  key?: string,
  params?: Record<string, unknown>,
): DocumentServiceError {
  return new DocumentServiceError('invalid_operation', message, { key, params })
}

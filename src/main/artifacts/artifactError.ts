import { formatError } from '@loomdesk/engine-shared'
import { DocumentServiceError, type DocumentErrorCode } from '../documents/index.ts'

/** The failures that people meet in their own language, with what the text names. */
type Text = readonly [key: string, params?: Record<string, unknown>]

export function failure(
  code: DocumentErrorCode,
  message: string,
  [key, params]: Text,
  cause?: unknown,
): DocumentServiceError {
  return new DocumentServiceError(code, message, { key: `artifactFailures.${key}`, params, cause })
}

/** Says what the file system refused. */
export function ioFailure(operation: 'leer' | 'crear', what: string, path: string, cause: unknown): Error {
  if (cause instanceof DocumentServiceError) return cause
  const reason = formatError(cause)
  const key = operation === 'leer' ? 'notRead' : 'notCreated'
  return failure('io_error', `No se pudo ${operation} ${what}"${path}": ${reason}`, [key, { path, reason }], cause)
}

/** Refuses what only agents can ask for. */
export function refusal(message: string): DocumentServiceError {
  return failure('invalid_operation', message, ['request'])
}

import { hash } from 'node:crypto'
import { isAbsolute, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { isPathInside } from '@loomdesk/engine-shared'
import { resolveRealPath } from '../access/index.ts'

/** One language server in one workspace of a session. */
export interface DiagnosticScope {
  sessionId: string
  workspacePath: string
  serverId: string
}

/** As servers publish it, or with a position that is counted otherwise. */
export interface DiagnosticInput {
  uri?: string
  file?: string
  /** A word, or the number of the protocol. */
  severity?: number | string
  message?: string
  range?: { start?: Partial<Position>; end?: Partial<Position> }
  start?: number
  length?: number
  code?: number | string
  source?: string
}

interface Position {
  line: number
  character: number
}

type Severity = keyof typeof SEVERITY_RANK

export interface NormalizedDiagnostic {
  uri: string
  severity: Severity
  message: string
  /** Of a position, the line counts a million. */
  range: { start: number | null; length: number | null }
  code?: string
  source?: string
  /** The same as long as it stands where it stood. */
  diagnosticIdentity: string
  /** The same as long as nothing of it has changed. */
  fingerprint: string
}

export type DiagnosticState = 'delivered' | 'pending' | 'resolved' | 'superseded'

export interface DiagnosticRecord extends NormalizedDiagnostic, DiagnosticScope {
  recordId: string
  state: DiagnosticState
  /** Why it is no longer in force. */
  reason?: string
  /** Of the operation that has changed it last. */
  transitionRevision: number
  /** Milliseconds since the epoch, as `updatedAt`. */
  createdAt: number
  updatedAt: number
}

/** At the limit, the lowest leave first. */
export const SEVERITY_RANK = { hint: 0, information: 1, warning: 2, error: 3 }

const severityNumbers: readonly Severity[] = ['error', 'warning', 'information', 'hint']
const LINE = 1_000_000

export function normalizeDiagnostic(input: DiagnosticInput, workspacePath: string): NormalizedDiagnostic {
  const uri = normalizeUri(input.uri ?? input.file ?? '', workspacePath)
  const severity = normalizeSeverity(input.severity)
  const { message = '' } = input
  const range = normalizeRange(input)
  const code = input.code === undefined ? undefined : String(input.code)
  const { source } = input
  const location = { uri, code: code ?? null, source: source ?? null, range }
  const hasPlace = code !== undefined || source !== undefined || range.start !== null
  const diagnosticIdentity = digest(hasPlace ? location : { ...location, message })
  return {
    uri,
    severity,
    message,
    range,
    ...(code !== undefined && { code }),
    ...(source !== undefined && { source }),
    diagnosticIdentity,
    fingerprint: digest({ diagnosticIdentity, severity, message, range }),
  }
}

/** Whether two say the same, wherever they stand: an edit moves those below it. */
export function isSameDiagnostic(known: NormalizedDiagnostic, found: NormalizedDiagnostic): boolean {
  return known.code === found.code && known.source === found.source && known.message === found.message
}

/** Answers a "file" address for a path, which has to lie in the workspace. Other addresses stay as they are. */
export function normalizeUri(uriOrPath: string, workspacePath: string): string {
  if (uriOrPath === '') throw new Error('LSP diagnostic URI is required')
  const isFile = uriOrPath.startsWith('file://')
  if (!isFile && !isAbsolute(uriOrPath) && /^[a-z][a-z\d+.-]*:/i.test(uriOrPath)) return uriOrPath
  const path = resolveRealPath(resolve(workspacePath, isFile ? fileURLToPath(uriOrPath) : uriOrPath))
  if (!isPathInside(resolveRealPath(workspacePath), path)) {
    throw new Error('LSP diagnostic URI is outside the session workspace')
  }
  return pathToFileURL(path).href
}

function normalizeRange({ range, start, length }: DiagnosticInput): NormalizedDiagnostic['range'] {
  if (!range) return { start: start ?? null, length: length ?? null }
  const [from, to] = [toNumber(range.start), toNumber(range.end)]
  return { start: from, length: from === null || to === null ? null : Math.max(0, to - from) }
}

export function compareRecords(a: DiagnosticRecord, b: DiagnosticRecord): number {
  if (a.uri !== b.uri) return a.uri < b.uri ? -1 : 1
  return (a.range.start ?? -1) - (b.range.start ?? -1) || a.createdAt - b.createdAt
}

/** Where a diagnostic begins, if its server says so. */
export function readPosition({ range }: NormalizedDiagnostic): Position | undefined {
  if (range.start === null) return undefined
  return { line: Math.floor(range.start / LINE), character: range.start % LINE }
}

function toNumber({ line, character }: Partial<Position> = {}): number | null {
  return line === undefined || character === undefined ? null : line * LINE + character
}

/** Clients take one that says nothing for an error. */
function normalizeSeverity(severity: number | string | undefined): Severity {
  if (typeof severity === 'number') return severityNumbers[severity - 1] ?? 'error'
  const word = severity?.toLowerCase() ?? ''
  return severityNumbers.find((known) => known === word || (known === 'information' && word === 'info')) ?? 'error'
}

function digest(value: unknown): string {
  return hash('sha256', JSON.stringify(value))
}

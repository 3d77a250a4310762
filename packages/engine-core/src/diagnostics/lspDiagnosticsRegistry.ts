import { randomUUID } from 'node:crypto'
import {
  compareRecords,
  type DiagnosticInput,
  type DiagnosticRecord,
  type DiagnosticScope,
  type DiagnosticState,
  isSameDiagnostic,
  normalizeDiagnostic,
  normalizeUri,
  SEVERITY_RANK,
} from './diagnosticRecord.ts'
import { resolveRealPath } from '../access/index.ts'

interface RegistryOptions {
  maxDiagnosticsPerFile?: number
  maxDiagnosticsPerSession?: number
  /** In milliseconds. */
  now?: () => number
}

interface ScopeState {
  readonly scope: DiagnosticScope
  /** Grows with each operation that changes or delivers something. */
  revision: number
  /** The diagnostics in force, by record id. */
  readonly active: Map<string, DiagnosticRecord>
  /** All diagnostics by record id, also those no longer in force, the oldest first. */
  readonly history: Map<string, DiagnosticRecord>
}

/** What an operation has done. */
export interface DiagnosticDelta {
  scope: DiagnosticScope
  revision: number
  /** The diagnostics that are new or have moved. */
  changes: DiagnosticRecord[]
  resolutions: DiagnosticRecord[]
  superseded: DiagnosticRecord[]
  /** How many were beyond the limit of a file. */
  dropped: number
}

const DEFAULT_MAX_PER_FILE = 1_000
const DEFAULT_MAX_PER_SESSION = 5_000
/** How many diagnostics are kept that are no longer in force. */
const MAX_HISTORY = 5_000

/** Keeps what language servers say of files, so that each diagnostic reaches a conversation once. */
export class LspDiagnosticsRegistry {
  readonly #maxPerFile: number
  readonly #maxPerSession: number
  readonly #now: () => number
  readonly #scopes = new Map<string, ScopeState>()

  constructor({
    maxDiagnosticsPerFile = DEFAULT_MAX_PER_FILE,
    maxDiagnosticsPerSession = DEFAULT_MAX_PER_SESSION,
    now = Date.now,
  }: RegistryOptions = {}) {
    this.#maxPerFile = Math.max(1, maxDiagnosticsPerFile)
    this.#maxPerSession = Math.max(1, maxDiagnosticsPerSession)
    this.#now = now
  }

  /** Takes over what a server finds in a file now. What it found before and only stands elsewhere keeps its state. */
  publish(
    scope: DiagnosticScope,
    uriOrPath: string,
    diagnostics: readonly DiagnosticInput[],
  ): DiagnosticDelta & { uri: string } {
    const state = this.#open(scope)
    const uri = normalizeUri(uriOrPath, state.scope.workspacePath)
    const found = diagnostics
      .slice(0, this.#maxPerFile)
      .map((diagnostic) => normalizeDiagnostic({ ...diagnostic, uri }, state.scope.workspacePath))
    const delta = this.#begin(state)
    const before = [...state.active.values()].filter((record) => record.uri === uri)
    for (const diagnostic of found) {
      const known =
        before.find(({ fingerprint }) => fingerprint === diagnostic.fingerprint) ??
        before.find((record) => isSameDiagnostic(record, diagnostic))
      if (known) before.splice(before.indexOf(known), 1)
      if (known?.fingerprint === diagnostic.fingerprint) continue
      const at = this.#now()
      const record: DiagnosticRecord = {
        ...(known ?? { ...state.scope, recordId: randomUUID(), state: 'pending', createdAt: at }),
        ...diagnostic,
        transitionRevision: state.revision,
        updatedAt: at,
      }
      state.active.set(record.recordId, record)
      state.history.set(record.recordId, record)
      delta.changes.push({ ...record })
    }
    delta.resolutions = this.#end(state, before, 'resolved', 'no_longer_reported')
    delta.dropped = diagnostics.length - found.length
    delta.superseded = this.#enforceSessionLimit(state)
    return { ...delta, uri }
  }

  /** For those that were really put into the conversation. Answers the ones that had waited for it. */
  markDelivered(scope: DiagnosticScope, recordIds: Iterable<string>): DiagnosticRecord[] {
    const state = this.#open(scope)
    state.revision += 1
    return [...new Set(recordIds)].flatMap((id) => {
      const record = state.history.get(id)
      return record?.state === 'pending' ? [this.#move(state, record, 'delivered')] : []
    })
  }

  invalidate(
    scope: DiagnosticScope,
    reason: string,
    predicate: (record: DiagnosticRecord) => boolean,
  ): DiagnosticDelta {
    const state = this.#open(scope)
    const records = [...state.active.values()].filter((record) => predicate({ ...record }))
    const delta = this.#begin(state)
    delta.resolutions = this.#end(state, records, 'resolved', reason)
    return delta
  }

  closeDocument(scope: DiagnosticScope, uriOrPath: string): DiagnosticDelta {
    const uri = normalizeUri(uriOrPath, this.#open(scope).scope.workspacePath)
    return this.invalidate(scope, 'document_closed', (record) => record.uri === uri)
  }

  invalidateWorkspace(scope: DiagnosticScope, reason = 'workspace_changed'): DiagnosticDelta {
    return this.invalidate(scope, reason, () => true)
  }

  restartServer(scope: DiagnosticScope): DiagnosticDelta {
    return this.invalidate(scope, 'server_restarted', () => true)
  }

  /** Lists the diagnostics in force, of one file or of all, and with `includeHistory` also earlier ones. */
  query(
    scope: DiagnosticScope,
    { uri, includeHistory = false }: { uri?: string; includeHistory?: boolean } = {},
  ): DiagnosticRecord[] {
    const state = this.#open(scope)
    const wanted = uri === undefined ? undefined : findUri(uri, state.scope.workspacePath)
    if (uri !== undefined && wanted === undefined) return []
    const records = [...(includeHistory ? state.history : state.active).values()]
    return records
      .filter((record) => wanted === undefined || record.uri === wanted)
      .toSorted(compareRecords)
      .map((record) => ({ ...record }))
  }

  snapshot(scope: DiagnosticScope) {
    const { scope: own, revision } = this.#open(scope)
    return {
      scope: { ...own },
      revision,
      active: this.query(scope),
      history: this.query(scope, { includeHistory: true }),
    }
  }

  /** Forgets all that is known of a session. */
  removeSession(sessionId: string): void {
    for (const [key, { scope }] of this.#scopes) if (scope.sessionId === sessionId) this.#scopes.delete(key)
  }

  #open({ sessionId, workspacePath, serverId }: DiagnosticScope): ScopeState {
    if (!sessionId || !serverId) throw new Error('LSP diagnostic sessionId and serverId are required')
    const scope = { sessionId, workspacePath: resolveRealPath(workspacePath), serverId }
    const key = JSON.stringify(Object.values(scope))
    const state = this.#scopes.get(key) ?? { scope, revision: 0, active: new Map(), history: new Map() }
    this.#scopes.set(key, state)
    return state
  }

  #begin(state: ScopeState): DiagnosticDelta {
    state.revision += 1
    const { revision, scope } = state
    return { scope: { ...scope }, revision, changes: [], resolutions: [], superseded: [], dropped: 0 }
  }

  /** What matters least leaves first, and of that the oldest. */
  #enforceSessionLimit(state: ScopeState): DiagnosticRecord[] {
    const excess = state.active.size - this.#maxPerSession
    if (excess <= 0) return []
    const leaving = [...state.active.values()].toSorted(
      (a, b) =>
        SEVERITY_RANK[a.severity] - SEVERITY_RANK[b.severity] ||
        a.createdAt - b.createdAt ||
        (a.recordId < b.recordId ? -1 : 1),
    )
    return this.#end(state, leaving.slice(0, excess), 'superseded', 'session_limit')
  }

  #end(
    state: ScopeState,
    records: readonly DiagnosticRecord[],
    end: 'resolved' | 'superseded',
    reason: string,
  ): DiagnosticRecord[] {
    const ended = records.map((record) => {
      state.active.delete(record.recordId)
      return this.#move(state, record, end, reason)
    })
    const excess = state.history.size - state.active.size - MAX_HISTORY
    const over = [...state.history.keys()].filter((id) => !state.active.has(id))
    for (const id of over.slice(0, Math.max(0, excess))) state.history.delete(id)
    return ended
  }

  #move(state: ScopeState, record: DiagnosticRecord, to: DiagnosticState, reason?: string): DiagnosticRecord {
    const { reason: _, ...others } = record
    const moved: DiagnosticRecord = {
      ...others,
      state: to,
      ...(reason !== undefined && { reason }),
      transitionRevision: state.revision,
      updatedAt: this.#now(),
    }
    state.history.set(moved.recordId, moved)
    if (state.active.has(moved.recordId)) state.active.set(moved.recordId, moved)
    return { ...moved }
  }
}

/** Nothing for a place at which no diagnostic can stand. */
function findUri(uri: string, workspacePath: string): string | undefined {
  try {
    return normalizeUri(uri, workspacePath)
  } catch {
    return undefined
  }
}

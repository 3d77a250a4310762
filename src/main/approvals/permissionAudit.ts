import { closeSync, existsSync, fstatSync, ftruncateSync, openSync, readFileSync, readSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import {
  createDurableDirectory,
  hasErrorCode,
  withFileLock,
  writeAllSync,
  writeFileAtomic,
} from '@loomdesk/engine-shared/storage'
import type { Logger } from '../platform/index.ts'

/** One decision about a tool call. It never holds what the call would have done. */
export interface PermissionAuditRecord {
  /** When, as ISO 8601. */
  at: string
  sessionId: string
  toolName: string
  decision: 'allow' | 'deny'
  result: 'allow' | 'deny'
  actor: 'agent' | 'automation'
  category: string
  reasonCode: string
  reason: string
  scope: string
}

export const MAX_ENTRIES = 5000
/** The file is cut back only now and then. */
const COMPACT_AT = 6000
const FLUSH_DELAY_MS = 500

/** The record of all permission decisions, in `permission-audit.jsonl`, the oldest first. */
export class PermissionAudit {
  readonly #dataDir: string
  readonly #log: Pick<Logger, 'error'>
  readonly #path: string
  /** An older format: one list of all records. */
  readonly #oldPath: string
  #buffer: PermissionAuditRecord[] = []
  #timer: NodeJS.Timeout | undefined
  /** How many records the file holds, once that was needed. */
  #diskLines: number | undefined

  constructor({ dataDir, log }: { dataDir: string; log: Pick<Logger, 'error'> }) {
    this.#dataDir = dataDir
    this.#log = log
    this.#path = join(dataDir, 'permission-audit.jsonl')
    this.#oldPath = join(dataDir, 'permission-audit.json')
  }

  /** Returns at once. The record is written shortly afterwards. */
  record(record: PermissionAuditRecord): void {
    this.#buffer.push(record)
    this.#timer ??= setTimeout(() => {
      this.flush().catch((error) => this.#log.error({ err: error }, 'Permission decisions could not be recorded yet'))
    }, FLUSH_DELAY_MS)
  }

  /** Writes what is waiting. When it fails, the records go on waiting. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    await withFileLock(this.#path, () => {
      const added = this.#buffer
      if (added.length === 0 && !existsSync(this.#oldPath)) return
      this.#buffer = []
      try {
        this.#write(added)
      } catch (error) {
        this.#buffer = [...added, ...this.#buffer].slice(-MAX_ENTRIES)
        throw error
      }
    })
  }

  read(): PermissionAuditRecord[] {
    return parseJsonl(readIfThere(this.#path))
  }

  #write(added: readonly PermissionAuditRecord[]): void {
    createDurableDirectory(this.#dataDir)
    if (existsSync(this.#oldPath)) {
      this.#replace([...parseList(readIfThere(this.#oldPath)), ...this.read(), ...added])
      renameSync(this.#oldPath, `${this.#oldPath}.migrated`)
      return
    }
    this.#diskLines ??= this.read().length
    if (this.#diskLines + added.length > COMPACT_AT) {
      this.#replace([...this.read(), ...added])
      return
    }
    appendWhole(this.#path, formatJsonl(added))
    this.#diskLines += added.length
  }

  #replace(records: readonly PermissionAuditRecord[]): void {
    const kept = records.slice(-MAX_ENTRIES)
    writeFileAtomic(this.#path, formatJsonl(kept), { mode: 0o600 })
    this.#diskLines = kept.length
  }
}

/** Adds all of the lines or none, and never to the rest of a line that a crash has cut off. */
function appendWhole(path: string, lines: string): void {
  const file = openSync(path, 'a+', 0o600)
  try {
    const { size } = fstatSync(file)
    const lastByte = Buffer.alloc(1)
    const isTorn = size > 0 && readSync(file, lastByte, 0, 1, size - 1) === 1 && lastByte.toString() !== '\n'
    try {
      writeAllSync(file, Buffer.from(isTorn ? `\n${lines}` : lines))
    } catch (error) {
      ftruncateSync(file, size)
      throw error
    }
  } finally {
    closeSync(file)
  }
}

function formatJsonl(records: readonly PermissionAuditRecord[]): string {
  return records.map((record) => `${JSON.stringify(record)}\n`).join('')
}

/** Skips damaged lines: to lose the whole history for one of them would be worse. */
function parseJsonl(text: string): PermissionAuditRecord[] {
  return text.split('\n').flatMap((line) => {
    const record = parseJson(line)
    return isRecord(record) ? [record as unknown as PermissionAuditRecord] : []
  })
}

function parseList(text: string): PermissionAuditRecord[] {
  const records = parseJson(text)
  return Array.isArray(records)
    ? records.filter(isRecord).map((record) => record as unknown as PermissionAuditRecord)
    : []
}

function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    return ''
  }
}

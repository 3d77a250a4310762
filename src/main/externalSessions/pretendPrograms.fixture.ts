import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { vi } from 'vitest'

/** Gives both programs homes of their own. */
export function useProgramHomes(root: string) {
  const [claudeHome, codexHome] = [join(root, 'claude'), join(root, 'codex')]
  vi.stubEnv('CLAUDE_CONFIG_DIR', claudeHome)
  vi.stubEnv('CODEX_HOME', codexHome)
  return { claudeHome, codexHome }
}

export function writeLines(path: string, entries: readonly object[]): void {
  writeWhole(path, entries.map((entry) => `${JSON.stringify(entry)}\n`).join(''))
}

export function writeWhole(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

type CodexItem = [
  recordingId: string,
  ordinal: number,
  type: 'agentMessage' | 'reasoning' | 'userMessage',
  item: object,
]

export function writeCodexHistory(codexHome: string, items: readonly CodexItem[]): void {
  const db = loadSqliteDb(join(codexHome, 'thread_history_1.sqlite'))
  db.exec(
    'CREATE TABLE thread_items (thread_id TEXT, rollout_ordinal INTEGER, created_at_ms INTEGER, item_json TEXT, item_type TEXT)',
  )
  const insert = db.prepare('INSERT INTO thread_items VALUES (?, ?, ?, ?, ?)')
  for (const [id, ordinal, type, item] of items) insert.run(id, ordinal, ordinal * 1000, JSON.stringify(item), type)
  db.close()
}

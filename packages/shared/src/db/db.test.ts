/*
 * Runs the database helpers on SQLite files in a folder obtained before each test. The first two
 * tests read their results through a newly opened connection, so they see what the file holds. The
 * retry test needs no database: it throws made-up errors and counts the runs.
 */
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { copyDb } from './dbCopy.ts'
import { inTransaction, isSqliteBusyError, loadSqliteDb, withSqliteBusyRetry } from './index.ts'

let folder: string
beforeEach(() => {
  folder = useFolder()
})

test('a database is made with its folders, and a failed transaction leaves nothing of itself', () => {
  const path = join(folder, 'new', 'folder', 'notes.db')
  const db = loadSqliteDb(path)
  db.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT UNIQUE)')
  const insert = db.prepare('INSERT INTO notes (text) VALUES (?)')
  expect(inTransaction(db, () => insert.run('kept'))).toEqual({ changes: 1 })
  // The first insert succeeds and the second breaks the UNIQUE rule, so only a rollback can remove
  // "lost" again.
  const repeated = () => inTransaction(db, () => [insert.run('lost'), insert.run('kept')])
  expect(repeated).toThrow('UNIQUE constraint failed')
  db.close()

  const reopened = loadSqliteDb(path)
  expect(reopened.prepare('SELECT text FROM notes').all()).toEqual([{ text: 'kept' }])
  expect(reopened.prepare('SELECT text FROM notes WHERE id = ?').get(7)).toBeNull()
  reopened.close()
})

test('two processes can copy a database at the same time', async () => {
  const path = join(folder, 'notes.db')
  const copy = `${path}.backup`
  const db = loadSqliteDb(path)
  db.exec('CREATE TABLE notes (text TEXT)')
  db.prepare('INSERT INTO notes VALUES (?)').run('kept')
  // The source stays open meanwhile. The first call runs as far as its `await` before the second
  // starts, so neither finds an earlier copy and both make one.
  await Promise.all([copyDb(path, copy), copyDb(path, copy)])
  db.close()

  const copied = loadSqliteDb(copy)
  expect(copied.prepare('SELECT text FROM notes').all()).toEqual([{ text: 'kept' }])
  copied.close()
})

function attempt(error: unknown, failures: number): { runs: number; thrown?: unknown } {
  let runs = 0
  try {
    withSqliteBusyRetry(() => {
      // Counts the run before it may throw, so two failures and one success give 3.
      if (runs++ < failures) throw error
    })
    return { runs }
  } catch (thrown) {
    return { runs, thrown }
  }
}

test('a busy database is tried again, a few times only; other failures are reported at once', () => {
  const locked = Object.assign(new Error('busy'), { code: 'SQLITE_LOCKED' })
  const constraint = new Error('UNIQUE constraint failed: notes.text')
  expect(attempt(new Error('database is locked'), 2)).toEqual({ runs: 3 })
  // The message says nothing of a lock, so the code alone decides. One run and three retries make
  // 4, with pauses of 20, 40 and 80 ms between them.
  expect(attempt(locked, Infinity)).toEqual({ runs: 4, thrown: locked })
  expect(attempt(constraint, 1)).toEqual({ runs: 1, thrown: constraint })
  expect(isSqliteBusyError(undefined)).toBe(false)
})

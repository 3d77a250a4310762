/*
 * Checks on real files that audit records survive a torn line, a failed write, trimming and a
 * change of format. Records go in by `record`, are in the file once `flush` resolves, and come
 * back through `read`, told apart by session id alone. Tests change the files after the audit is
 * constructed, so it has to notice them later.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { MAX_ENTRIES, PermissionAudit, type PermissionAuditRecord } from './permissionAudit.ts'

let dataDir: string
let file: string
let audit: PermissionAudit

beforeEach(() => {
  dataDir = useFolder()
  file = join(dataDir, 'permission-audit.jsonl')
  audit = new PermissionAudit({ dataDir, log: console })
})

const makeRecord = (sessionId: string): PermissionAuditRecord => ({
  at: '2027-01-01T00:00:00.000Z',
  sessionId,
  toolName: 'editor',
  decision: 'allow',
  result: 'allow',
  actor: 'agent',
  category: 'write',
  reasonCode: 'filesystem_write',
  reason: 'not_always_allowed',
  scope: 'editor',
})

const sessionsOf = (records: readonly PermissionAuditRecord[]) => records.map(({ sessionId }) => sessionId)

test('a line that a crash has cut off takes no other record with it', async () => {
  audit.record(makeRecord('1'))
  await audit.flush()
  // No newline ends this fragment, so a record simply appended after it would share its line and
  // be unreadable, too.
  appendFileSync(file, '{"sessionId":"cut o')
  audit.record(makeRecord('2'))
  await audit.flush()
  expect(sessionsOf(audit.read())).toEqual(['1', '2'])
})

test('a failed write keeps its records for the next one', async () => {
  // A folder in the place of the file makes the write fail with EISDIR.
  mkdirSync(file)
  audit.record(makeRecord('1'))
  await expect(audit.flush()).rejects.toThrow('EISDIR')
  audit.record(makeRecord('2'))
  rmSync(file, { recursive: true })
  // Two flushes at once must still write both waiting records just once, and in order.
  await Promise.all([audit.flush(), audit.flush()])
  expect(sessionsOf(audit.read())).toEqual(['1', '2'])
})

test('the file is cut back to the latest records once it has grown too long', async () => {
  const lines = Array.from({ length: 6000 }, (_, index) => `${JSON.stringify(makeRecord(`${index}`))}\n`)
  writeFileSync(file, lines.join(''))
  audit.record(makeRecord('last'))
  await audit.flush()
  const kept = sessionsOf(audit.read())
  // The 6000 lines and the new one make 6001 records. Without 0 to 1000, there remain 1001 to
  // 5999, which are 4999, and `last`: 5000 in all.
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([MAX_ENTRIES, '1001', 'last'])
})

test('the records of the older format come first, and their file stays', async () => {
  const oldFile = join(dataDir, 'permission-audit.json')
  writeFileSync(oldFile, JSON.stringify([makeRecord('old')]))
  writeFileSync(file, `${JSON.stringify(makeRecord('current'))}\n`)
  audit.record(makeRecord('new'))
  await audit.flush()
  // Another flush must not bring in the old records a second time.
  await audit.flush()
  expect(sessionsOf(audit.read())).toEqual(['old', 'current', 'new'])
  expect(existsSync(oldFile)).toBe(false)
  expect(readFileSync(`${oldFile}.migrated`, 'utf8')).toContain('"old"')
})

/*
 * Runs an access log against a real file in a temporary base whose clock stands at 0, so times can
 * be compared exactly. The tests write the file by hand to set up a full or damaged log, then go
 * through the log's own methods and look at what is stored or thrown.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '@loomdesk/engine-shared/storage'
import { beforeEach, expect, test } from 'vitest'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { AccessLog } from './index.ts'

const check = {
  permission: 'project:archive',
  sessionId: 'session-1',
  allowed: true,
  actorId: 'ada',
  role: 'owner',
  organizationId: 'org-1',
} as const

let base: TestBase
let path: string
let log: AccessLog

beforeEach(() => {
  base = openTestBase({ now: () => 0 })
  path = join(base.dataDir, 'access-log.json')
  log = new AccessLog(base)
})

test('the log keeps the latest checks and stops growing', async () => {
  // These fill the log to its limit of 1000. One more makes 1001, so session-0 drops out and
  // session-1 becomes the first.
  const old = Array.from({ length: 1000 }, (_, index) => ({ ...check, sessionId: `session-${index}` }))
  writeFileSync(path, JSON.stringify({ entries: old }))
  await log.record({ ...check, sessionId: 'session-1000' })

  const { entries } = JSON.parse(readFileSync(path, 'utf8')) as { entries: object[] }
  expect(entries).toHaveLength(1000)
  expect(entries[0]).toMatchObject({ sessionId: 'session-1' })
  expect(entries.at(-1)).toEqual({ at: '1970-01-01T00:00:00.000Z', ...check, sessionId: 'session-1000' })
})

test('checks that wait for another process go on in their order', async () => {
  const release = Promise.withResolvers<void>()
  const busy = withFileLock(path, () => release.promise)
  const order: number[] = []
  // All 20 calls run before the first queued write starts, so that write takes all 20 checks and
  // the other 19 find nothing left. Their promises still settle one after another.
  const checks = Array.from({ length: 20 }, (_, index) =>
    log.record({ ...check, sessionId: `session-${index}` }).then(() => order.push(index)),
  )
  release.resolve()
  await Promise.all([busy, ...checks])
  expect(order).toEqual(Array.from(checks.keys()))
  expect(log.readAccessLog().map(({ sessionId }) => sessionId)).toEqual(order.map((index) => `session-${index}`))
})

test('a log that cannot be written does not keep anyone from deleting things', async () => {
  writeFileSync(path, '')
  // The data directory is a plain file here, so no log can be created in it.
  const insideOfAFile = new AccessLog({ ...base, dataDir: path })
  await expect(insideOfAFile.record(check)).resolves.toBeUndefined()
})

test('a damaged log is reported, not read as an empty one', async () => {
  expect(log.readAccessLog()).toEqual([])
  writeFileSync(path, '{')
  expect(() => log.readAccessLog()).toThrow(`El historial de permisos no es JSON válido (${path}): `)
  // Valid JSON of the wrong shape gives no SyntaxError, which selects the other message.
  writeFileSync(path, '{"entries":{}}')
  expect(() => log.readAccessLog()).toThrow(`El historial de permisos tiene una forma inesperada (${path})`)
  // Unlike reading, recording replaces a damaged file, so only this check is in it.
  await log.record(check)
  expect(log.readAccessLog()).toMatchObject([check])
})

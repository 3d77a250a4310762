import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { logger, readJsonFile, withFileLock, writeJsonAtomic } from '../platform/index.ts'
import { AccessLog } from './index.ts'

const check = {
  permission: 'project:archive',
  sessionId: 'session-1',
  allowed: true,
  actorId: 'ada',
  role: 'owner',
  organizationId: 'org-1',
} as const

const now = () => new Date(0)

function createLog({ diskIsFull = false } = {}) {
  const files = new Map<string, unknown>()
  const errors: object[] = []
  const log = new AccessLog({
    getDataPath: (name) => `/data/${name}`,
    readJsonFile: (path, { fallback, validate }) => {
      const stored = files.get(path)
      return validate(stored) ? stored : fallback
    },
    writeJsonAtomic: (path, value) => {
      if (diskIsFull) throw new Error('ENOSPC')
      files.set(path, value)
    },
    withFileLock: async (_path, section) => section(),
    logger: { error: (context) => errors.push(context) },
    now,
  })
  return { log, files, errors }
}

test('the log keeps the latest checks and stops growing', async () => {
  const { log, files } = createLog()
  for (let i = 0; i <= 1000; i++) await log.record({ ...check, sessionId: `session-${i}` })

  const { entries } = files.get('/data/access-log.json') as { entries: object[] }
  expect(entries).toHaveLength(1000)
  expect(entries[0]).toMatchObject({ sessionId: 'session-1' })
  expect(entries.at(-1)).toEqual({ at: '1970-01-01T00:00:00.000Z', ...check, sessionId: 'session-1000' })
})

test('a full disk does not keep anyone from deleting things', async () => {
  const { log, errors } = createLog({ diskIsFull: true })
  await expect(log.record(check)).resolves.toBeUndefined()
  expect(errors).toMatchObject([{ permission: 'project:archive' }])
})

test('a damaged log is reported, not read as an empty one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'access-log-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'access-log.json')
  const log = new AccessLog({ getDataPath: () => path, readJsonFile, writeJsonAtomic, withFileLock, logger, now })
  expect(log.readAccessLog()).toEqual([])
  writeFileSync(path, '{')
  expect(() => log.readAccessLog()).toThrow(`El historial de permisos no es JSON válido (${path}): `)
  writeFileSync(path, '{"entries":{}}')
  expect(() => log.readAccessLog()).toThrow(`El historial de permisos tiene una forma inesperada (${path})`)
  await log.record(check)
  expect(log.readAccessLog()).toMatchObject([check])
})

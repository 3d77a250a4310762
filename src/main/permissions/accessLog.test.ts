import { expect, test } from 'vitest'
import { AccessLog } from './index.ts'

const check = {
  permission: 'project:archive',
  sessionId: 'session-1',
  allowed: true,
  actorId: 'ada',
  role: 'owner',
  organizationId: 'org-1',
} as const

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
    now: () => new Date(0),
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

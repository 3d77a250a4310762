/*
 * Runs the real logger against a temporary data directory and reads back the lines it wrote. The
 * level is fixed while the module loads, so a test first prepares the environment and files, then
 * calls `startLogger`, then logs. Most tests parse `app.log` through `loggedEntries`; the last one
 * watches the console instead.
 */
import { mkdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'

let folder: string

beforeEach(() => {
  folder = useFolder()
  vi.stubEnv('LOOMDESK_DATA_DIR', folder)
  // Unset, so that a level in the environment of whoever runs the tests cannot decide the outcome.
  vi.stubEnv('LOOMDESK_LOG_LEVEL', undefined)
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

/** The level is chosen when the module is loaded. */
async function startLogger() {
  // Without the reset a second import would return the module already loaded, with the level of an
  // earlier test.
  vi.resetModules()
  return (await import('./logger.ts')).logger
}

function loggedEntries(): Record<string, unknown>[] {
  const lines = readFileSync(join(folder, 'logs', 'app.log'), 'utf8').split('\n')
  // The file ends in a line break, so the last piece is empty. Anything else there would be an
  // entry cut short.
  expect(lines.pop()).toBe('')
  return lines.map((line) => JSON.parse(line) as Record<string, unknown>)
}

test('each entry is one line of JSON with its context, which cannot take the place of the entry itself', async () => {
  const logger = await startLogger()
  // The context claims the level `debug`, yet `info` must be written: the entry's own fields are
  // spread last.
  logger.info({ file: 'a.json', level: 'debug' }, 'Two\nlines')
  logger.debug({}, 'Left out')
  expect(loggedEntries()).toEqual([
    { level: 'info', time: expect.any(String), pid: process.pid, msg: 'Two\nlines', file: 'a.json' },
  ])
})

// An empty variable falls through to the configuration. An unknown one does not: `loud` is not
// empty, so the stored `debug` is never looked at and `info` applies.
test.each([
  ['debug', 'error', true],
  [undefined, 'debug', true],
  ['', 'error', false],
  ['loud', 'debug', false],
])('level %j in the environment and %j in the configuration: debugging %j', async (environment, config, debugging) => {
  vi.stubEnv('LOOMDESK_LOG_LEVEL', environment)
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ logLevel: config }))
  expect((await startLogger()).isLevelEnabled('debug')).toBe(debugging)
})

test('the log works when the configuration cannot be opened, and says so', async () => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue()
  // A folder in place of the file makes reading fail with EISDIR. That happens during loading, so
  // its entry comes before `Started`.
  mkdirSync(join(folder, 'config.json'))
  const logger = await startLogger()
  logger.info({}, 'Started')
  expect(loggedEntries()).toMatchObject([{ level: 'error', err: { code: 'EISDIR' } }, { msg: 'Started' }])
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('EISDIR'))
})

test('an error is told with its cause but without what a library hung on it', async () => {
  const logger = await startLogger()
  const cause = Object.assign(new Error('refused'), { code: 'ECONNREFUSED', config: { authorization: 'secret' } })
  const error = new Error('No answer', { cause })
  logger.error({ err: error }, 'Failed')
  // Here the error is itself the context, which `write` puts under `err`. Its cause is a plain
  // object, but it is cut to the same few fields because it belongs to an error.
  logger.error(new Error('Other', { cause: { message: 'told', headers: 'secret' } }), 'Failed')
  const [first, second] = loggedEntries()
  expect(first?.err).toEqual({
    name: 'Error',
    message: 'No answer',
    stack: error.stack,
    cause: { name: 'Error', message: 'refused', stack: cause.stack, code: 'ECONNREFUSED' },
  })
  expect(second?.err).toMatchObject({ message: 'Other', cause: { message: 'told' } })
  expect(JSON.stringify([first, second])).not.toContain('secret')
})

test('a context that JSON cannot hold is logged as far as it can be', async () => {
  const logger = await startLogger()
  const context: Record<string, unknown> = {
    size: 12n,
    bytes: Buffer.from('secret'),
    at: new Date(0),
    inner: {
      kept: 1,
      get broken() {
        throw new Error('no')
      },
    },
  }
  // The context contains itself, which `JSON.stringify` alone would refuse with an exception, as
  // it would the bigint.
  context.self = context
  logger.warn(context, 'Odd')
  expect(loggedEntries()).toMatchObject([
    {
      size: '12',
      bytes: '[6 bytes]',
      at: '1970-01-01T00:00:00.000Z',
      inner: { kept: 1, broken: '[unreadable]' },
      self: '[circular]',
    },
  ])
})

test('the log begins anew when it has grown long, and the last one stays', async () => {
  const file = join(folder, 'logs', 'app.log')
  mkdirSync(join(folder, 'logs'))
  writeFileSync(file, '')
  // Stretches the empty file to 30,000,000 bytes, past the limit of 20 × 1024 × 1024 = 20,971,520.
  truncateSync(file, 30e6)
  const logger = await startLogger()
  logger.info({}, 'First')
  logger.info({}, 'Second')
  expect(loggedEntries()).toMatchObject([{ msg: 'First' }, { msg: 'Second' }])
  // The full size shows that only the first entry moved the file; a second move would have
  // replaced it with a tiny one.
  expect(statSync(`${file}.old`).size).toBe(30e6)
})

test('a log that cannot be written does not stop its caller', async () => {
  const print = vi.spyOn(console, 'error').mockReturnValue()
  // A file where the folder belongs makes the append fail, so `write` prints the line instead of
  // throwing.
  writeFileSync(join(folder, 'logs'), '')
  const logger = await startLogger()
  logger.error({}, 'Last words')
  expect(print).toHaveBeenCalledWith(expect.stringContaining('Last words'))
})

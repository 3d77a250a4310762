/*
 * Runs monitors against real files, HTTP servers and WebSockets, and polls their state until the
 * outcome shows. `openWorld` gives a test its service together with `open`, which makes a further
 * one over the same store and so plays a restart or a second process. Some tests go past the
 * service and call the file reader, the wake verdict or a tool's declaration directly.
 */
import { appendFileSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { describeToolCall } from '@loomdesk/engine-shared'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { Monitor, MonitorSource } from '@loomdesk/ipc/areas/monitor'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { canReceiveMonitorWake } from './canReceiveMonitorWake.ts'
import type { MonitorSettings } from './monitorRecord.ts'
import { MonitorFileReader } from './monitorFileReader.ts'
import { MonitorService } from './monitorService.ts'
import { MonitorSources } from './monitorSources.ts'
import type { ReadMonitor } from './readOn.ts'
import { createMonitorTools } from './monitorTools.ts'

function openWorld() {
  const base = openTestBase()
  const news: string[] = []
  // Shared by all services of a world, as `wake` has to count an event once whichever process
  // reports it.
  const heard = new Set<string>()
  const open = () => {
    const root = { path: base.root, origin: 'project' } as const
    const monitors = new MonitorService({
      ...base,
      sources: new MonitorSources({
        getFolder: () => base.root,
        getScope: () => ({
          readRoots: [root],
          writeRoots: [],
          rules: [{ kind: 'read', pattern: join(base.root, '.env'), action: 'deny', origin: 'system' }],
        }),
        // A plain error, not a `SourceUnavailableError`, so `start` passes it on instead of
        // waiting for the source.
        readJobLog: () => {
          throw new Error('There are no jobs.')
        },
      }),
      canWake: () => ({ action: 'allow' }),
      wake(_, { eventId, message }: SessionNotice) {
        if (!heard.has(eventId)) news.push(message)
        heard.add(eventId)
      },
      redact: (text) => text.replaceAll('sk-pretend', '[REDACTED]'),
      emit() {},
    })
    // A test may have disposed of the service already. The second call then finds no watches and
    // does nothing.
    onTestFinished(() => monitors.dispose())
    return monitors
  }
  const monitors = open()
  const watch = (source: MonitorSource, pattern = 'ready', settings: Partial<MonitorSettings> = {}) =>
    monitors.start('chat', { source, pattern, intervalMs: 1_000, ...settings })
  // Goes through `list`, so it also shows a cursor that has moved without a match and is not in
  // the file.
  const state = ({ monitorId }: Monitor, service = monitors) =>
    service.list('chat').find((monitor) => monitor.monitorId === monitorId)
  return { ...base, news, open, monitors, watch, state, file: join(base.root, 'log') }
}

const fileAt = (path: string): MonitorSource => ({ kind: 'file', path })

test('a file is watched on from its last match, and a line that comes in two pieces is one', async () => {
  const { news, monitors, watch, state, open, file } = openWorld()
  writeFileSync(file, 'is it read')
  // Spied on the prototype, because the sources are created inside `open`. The second reading is
  // the first one whose text is judged, and it must see the half line before the rest is written.
  const read = vi.spyOn(MonitorSources.prototype, 'read')
  const monitor = await watch(fileAt('log'), '^is it ready: sk')
  // The first look only shows whether the file can be read.
  await expect.poll(() => read.mock.settledResults.length).toBeGreaterThan(1)
  read.mockRestore()
  appendFileSync(file, 'y: sk-pretend\nmore\n')
  await expect.poll(() => state(monitor)).toMatchObject({ status: 'triggered', lastMatchCount: 1 })
  // The pattern is matched against the text as it stands, and only the reported line is redacted.
  // Otherwise '^is it ready: sk' would find nothing here.
  expect(news.map((line) => JSON.parse(line))).toMatchObject([{ match: 'is it ready: [REDACTED]', matchCount: 1 }])
  expect(monitors.listNotices('chat').map(({ message }) => message)).toEqual(news)

  monitors.restart(monitor.monitorId, 'chat')
  // `dispose` leaves the status at active, which is what `resume` looks for in the next service.
  monitors.dispose()
  const next = open()
  next.resume()
  // Both new lines match. A count of 3 would mean that the line reported before had been read
  // again.
  appendFileSync(file, 'is it ready: sk\nis it ready: sky\n')
  await expect.poll(() => state(monitor, next)).toMatchObject({ status: 'triggered', lastMatchCount: 2 })
  expect(() => next.stop(monitor.monitorId, 'other')).toThrow(`unknown monitor ${monitor.monitorId}`)

  next.restart(monitor.monitorId, 'chat')
  // The file shrinks from 62 bytes to 4, so the stored place lies behind its end.
  writeFileSync(file, 'new\n')
  await expect.poll(() => state(monitor, next)?.error).toContain('Monitored file became shorter.')
  // Two matches and the failure: an agent is also woken when its monitor can no longer work.
  expect(news).toHaveLength(3)
  next.removeSession('chat')
  expect(next.list('chat')).toEqual([])
})

test('a large log is read on behind what is known of it, and one that was written anew is new as a whole', async () => {
  const { file } = openWorld()
  let reader = new MonitorFileReader()
  // A line has 11 characters but 14 bytes, so a reader that took one for the other would lose its
  // place.
  const known = 'es läuft …\n'.repeat(100_000)
  writeFileSync(file, known)
  let monitor: ReadMonitor = { monitorId: 'm', sessionId: 'chat', source: fileAt('log'), cursor: 0 }
  const read = async () => {
    const { text, ...position } = (await reader.read(monitor, file, () => file, AbortSignal.timeout(60_000))) ?? {}
    // Carries the position over to the next reading, as the service does.
    monitor = { ...monitor, ...position }
    return text
  }
  expect(await read()).toBe(known)
  for (const line of ['bereit\n', 'schön\n']) {
    appendFileSync(file, line)
    expect(await read()).toBe(line)
  }
  // Longer than before, so the size alone would pass for growth. The capitals show that the known
  // part is gone, and the whole text has to come back.
  writeFileSync(file, known.toUpperCase().repeat(2))
  expect(await read()).toBe(known.toUpperCase().repeat(2))

  // After a restart, its place has to be found again. Not all of it need be text.
  const longer = Buffer.concat([Buffer.from(known), Buffer.from([0xfc, 10]), Buffer.from(known.repeat(7))])
  writeFileSync(file, longer)
  // About 11.2 MB come in two pieces. The first has to end with a whole line, and the byte 0xfc,
  // which is not valid UTF-8, must not shift the place of the second.
  const pieces = [await read(), await read()]
  expect(pieces.join('')).toBe(longer.toString())
  expect(pieces[0]).toMatch(/…\n$/)
  // A new reader remembers nothing, so only the position in `monitor` can lead it to the appended
  // line.
  reader = new MonitorFileReader()
  appendFileSync(file, 'bereit\n')
  expect(await read()).toBe('bereit\n')

  // More than fits into any text.
  truncateSync(file, 2 ** 30)
  // `truncateSync` has lengthened the file with zero bytes. The reading must be a piece of these
  // alone, with nothing of the known text before them.
  expect(await read()).toMatch(/^\0+$/)
})

test('what cannot be watched is refused at once', async () => {
  const { watch, root, file, monitors } = openWorld()
  writeFileSync(file, '')
  writeFileSync(join(root, '.env'), '')
  symlinkSync('/etc/passwd', join(root, 'link'))
  // The pattern is compiled before the source is read, so these two fail whatever the file holds.
  await expect(watch(fileAt('log'), ' ')).rejects.toThrow('Monitor pattern must contain 1-1000 characters')
  await expect(watch(fileAt('log'), '(')).rejects.toThrow('Invalid monitor pattern: ')
  await expect(watch(fileAt('link'))).rejects.toThrow('Monitor file must stay inside the session workspace')
  await expect(watch(fileAt('.env'))).rejects.toThrow('The session may not read ".env".')
  await expect(watch(fileAt('.'))).rejects.toThrow('"')
  await expect(watch({ kind: 'command', id: 'x' })).rejects.toThrow('There are no jobs.')
  // `start` stores a monitor only after its first look, so the refused ones have left no record.
  expect(monitors.list('chat')).toEqual([])
})

test('a pattern that would take years ends its monitor, and nothing else waits for it', async () => {
  const { watch, state, file, news } = openWorld()
  // Each of the 21 words can be split in 8 ways by `(\w+\s?)+`. As ': error' never follows, a
  // backtracking search would have to try 8^21 combinations, about 9 * 10^18.
  writeFileSync(file, `${'word '.repeat(20)}word\n`)
  const monitor = await watch(fileAt('log'), String.raw`(\w+\s?)+: error`)
  await expect.poll(() => state(monitor)?.status).toBe('stopped')
  // Exactly one message: the agent hears why the monitor has ended.
  expect(news).toEqual([expect.stringContaining('The pattern takes too long to match.')])
})

test('a page that changes without growing has new text, also one whose server was not there at first', async () => {
  const { watch, state } = openWorld()
  // Both states of the page have 15 characters, so the cursor alone cannot tell them apart.
  let text = 'state: pending\n'
  const server = createServer((_, response) => response.end(text)).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  // The server was opened only to get a free port. Once it is closed, the first look is refused,
  // which `start` puts up with as an unavailable source.
  await new Promise((resolve) => server.close(resolve))
  const monitor = await watch({ kind: 'poll', url: `http://127.0.0.1:${port}/` }, 'success')
  const later = createServer((_, response) => response.end(text)).listen(port, '127.0.0.1')
  onTestFinished(() => void later.close())
  // The page may change only after its old text has been read. Otherwise the monitor would see
  // nothing but the second state, and the test would prove nothing.
  await expect.poll(() => state(monitor)?.cursor).toBe(text.length)
  text = 'state: success\n'
  await expect.poll(() => state(monitor)).toMatchObject({ status: 'triggered', lastMatch: 'state: success' })
})

test('a page whose connection is lost in the middle is asked again', async () => {
  const { watch, state } = openWorld()
  let requests = 0
  const server = createServer((_, response) => {
    response.setHeader('content-length', 8)
    // The first two answers break off after 4 of the 8 promised bytes, and the third is complete.
    // Two failures stay below the five after which a monitor gives up at the earliest.
    response.write('succ', () => (++requests < 3 ? response.destroy() : response.end('ess\n')))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await new Promise((resolve) => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  const monitor = await watch({ kind: 'poll', url: `http://127.0.0.1:${port}/` }, 'success')
  await expect.poll(() => state(monitor)).toMatchObject({ status: 'triggered', lastMatch: 'success' })
})

test('each message of a socket is a line, and none is lost between two looks', async () => {
  const { watch, state } = openWorld()
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  onTestFinished(() => server.close())
  // All four messages are sent at once when the first look connects, and they wait in the queue
  // for the next one. '^ready$' matches two of them, but not 'get ready', so each message must be
  // a line of its own.
  server.on('connection', (socket) => ['get ready', 'ready', 'ready', 'go'].forEach((text) => socket.send(text)))
  await new Promise((resolve) => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  const monitor = await watch({ kind: 'websocket', url: `ws://127.0.0.1:${port}` }, '^ready$')
  await expect.poll(() => state(monitor)).toMatchObject({ status: 'triggered', lastMatchCount: 2 })
  // A monitor that has triggered is no longer followed, and its release closes the socket.
  await expect.poll(() => server.clients.size).toBe(0)
})

test('two processes keep the monitors of both, and an agent hears once of each that nobody has stopped', async () => {
  const { monitors, watch, open, news, file, dataDir } = openWorld()
  const stored = join(dataDir, 'monitors.json')
  writeFileSync(file, '')
  const { monitorId, ...fields } = await watch(fileAt('log'))
  // As an earlier version has written it, beside one of a kind that only a later version knows.
  const later = { ...fields, monitorId: 'later', source: { kind: 'mail' } }
  writeFileSync(stored, JSON.stringify([{ ...fields, monitorId }, later]))
  const other = open()
  // From here on both services watch `monitorId`.
  other.resume()
  const stopped = await other.start('chat', { source: fileAt('log'), pattern: 'ready' })
  // Newest first. The record named 'later' is in no list, since its kind is unknown.
  const ids = [stopped.monitorId, monitorId]
  for (const service of [monitors, other, open()]) {
    expect(service.list('chat').map((monitor) => monitor.monitorId)).toEqual(ids)
  }
  // Stopped by the service that does not watch it. The other one learns of it from the file at its
  // next look.
  monitors.stop(stopped.monitorId, 'chat')
  appendFileSync(file, 'ready\n')
  await expect.poll(() => other.list('chat').map(({ status }) => status)).toEqual(['stopped', 'triggered'])
  // Both services find the line, but the one that comes second sees a changed `updatedAt` and
  // reports nothing.
  expect(news.map((line) => JSON.parse(line))).toMatchObject([{ monitorId, match: 'ready' }])
  // Changes rewrite the whole file, and the record that could not be understood has to survive
  // them.
  expect(JSON.parse(readFileSync(stored, 'utf8'))).toContainEqual(later)
})

test('a damaged file costs the monitors, is kept, and stops nothing else', async () => {
  const { monitors, dataDir, open, logged, watch, file } = openWorld()
  writeFileSync(file, '')
  await watch(fileAt('log'))
  monitors.dispose()
  // Valid JSON, but not a list, so it fails the schema. The store then counts as empty, logs one
  // error and keeps the content in a copy.
  writeFileSync(join(dataDir, 'monitors.json'), '{}')
  expect(open().list('chat')).toEqual([])
  expect(logged).toMatchObject([{ level: 'error', message: expect.stringContaining('Invalid monitor store: ') }])
  expect(readFileSync(join(dataDir, 'monitors.json.corrupt-0'), 'utf8')).toBe('{}')
})

// `isPlanDone` only steers the callback below. The spending cases mark the border: 5 of 5 stops
// the wakeup, 4 of 5 allows it.
test.each([
  [undefined, { action: 'stop', reason: 'session is unavailable or archived' }],
  [
    { archived: false, spentUsd: 0, isPlanDone: true },
    { action: 'stop', reason: 'session Plan is complete' },
  ],
  [
    { archived: true, spentUsd: 0 },
    { action: 'stop', reason: 'session is unavailable or archived' },
  ],
  [
    { archived: false, spentUsd: 5, spendLimitUsd: 5 },
    { action: 'stop', reason: 'session spend limit reached' },
  ],
  [{ archived: false, spentUsd: 4, spendLimitUsd: 5 }, { action: 'allow' }],
])('a session like %j may be woken: %j', (session, verdict) => {
  const record = session as Parameters<typeof canReceiveMonitorWake>[0]
  expect(canReceiveMonitorWake(record, () => session !== undefined && 'isPlanDone' in session)).toEqual(verdict)
})

test('an agent that watches this machine asks, also when it writes nulls for what it leaves out', () => {
  const { tools } = createMonitorTools(openWorld().monitors, () => '/', 's1')
  const source = { kind: 'poll', url: 'http://127.0.0.1:9' }
  // The first tool is `monitor_start`. Only its declaration is asked, so nothing connects to the
  // port. If the null made the input unreadable, the effect would be `read` and nobody would be
  // asked.
  const facts = describeToolCall(tools[0]!.declaration, { source, pattern: 'ready', intervalMs: null })
  expect(facts).toMatchObject({ effects: ['network'], asks: 'always' })
})

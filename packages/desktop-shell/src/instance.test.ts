/*
 * Runs real launches against a fresh folder for each test and checks which one gets the lock, what
 * the holder hears and when a waiting launch takes over. Most launches share this one process,
 * since the lock also shuts out a second connection from the same process. Tests end an instance
 * with `retire` before `release`: the first stops the server, the second gives the lock to the
 * next launch.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { lockFile } from './fileLock.ts'
import { becomeInstance, hasInstance } from './instance.ts'

let folder: string
beforeEach(() => {
  folder = useFolder()
})

test('of launches that come together one runs, and learns once of each other', async () => {
  const launches = ['a', 'b', 'c', 'd']
  const instances = await Promise.all(launches.map((name) => becomeInstance(folder, [name, '--say="hi there"'])))
  const running = instances.filter((instance) => instance !== undefined)
  expect(running).toHaveLength(1)

  const heard: (readonly string[])[] = []
  // Launches answered before this call were queued, and are passed on at once here.
  running[0]?.onLaunch(async (launchArguments) => void heard.push(launchArguments))
  expect(await becomeInstance(folder, ['late'])).toBeUndefined()
  const others = launches.filter((_, index) => !instances[index]).map((name) => [name, '--say="hi there"'])
  // Order of arrival is not fixed, so sets are compared. The length then shows that none came
  // twice: three losers and "late" make four.
  expect(new Set(heard)).toEqual(new Set([...others, ['late']]))
  expect(heard).toHaveLength(4)
  running[0]?.retire()
  running[0]?.release()
})

test('a launch while the application closes waits and starts anew', async () => {
  expect(hasInstance(folder)).toBe(false)
  const first = await becomeInstance(folder, [])
  first?.retire()
  expect(hasInstance(folder)).toBe(true)
  // Runs up to its first wait before the next line, so it has already found the lock held when
  // `release` comes.
  const second = becomeInstance(folder, [])
  first?.release()
  expect(await second).toBeDefined()
  ;(await second)?.retire()
  ;(await second)?.release()
})

test('a launch that the application cannot show a window for starts anew when that has ended', async () => {
  const first = await becomeInstance(folder, [])
  // The rejection makes the answer empty, so the second launch tries again after its pause and
  // finds the lock free.
  first?.onLaunch(async () => {
    first.retire()
    first.release()
    throw new Error('There is no screen any more.')
  })
  const second = await becomeInstance(folder, [])
  expect(second).toBeDefined()
  second?.retire()
  second?.release()
})

test.skipIf(process.platform === 'win32')('a launch that breaks off does no harm', async () => {
  const running = await becomeInstance(folder, [])
  const heard = vi.fn<() => Promise<void>>()
  running?.onLaunch(heard)
  // Half an argument is no valid JSON, so the listener is passed over and the answer stays empty.
  const launch = connect(join(folder, 'instance', 'socket')).end('["--half an arg')
  expect(await text(launch)).toBe('')
  expect(heard).not.toHaveBeenCalled()
  running?.retire()
  running?.release()
})

test.skipIf(process.platform === 'win32')('a launch does not wait for ever for an application that hangs', async () => {
  const running = lockFile(join(folder, 'instance.lock'))
  mkdirSync(join(folder, 'instance'))
  // Connections succeed but nothing reads them, so only the launch's own time limit of 50 ms ends
  // the wait.
  const hanging = createServer({ pauseOnConnect: true }).listen(join(folder, 'instance', 'socket'))
  await once(hanging, 'listening')
  const launch = becomeInstance(folder, [], { giveUpAfterMs: 50 })
  await expect(launch).rejects.toThrow('The application is already running, but it does not answer.')
  hanging.close()
  running?.close()
})

test('a damaged lock file keeps nobody from starting', async () => {
  writeFileSync(join(folder, 'instance.lock'), 'damaged')
  const running = await becomeInstance(folder, [])
  expect(running).toBeDefined()
  running?.retire()
  running?.release()
})

test('a killed application leaves nothing behind that keeps the next one from starting', async () => {
  // The server does not keep a process alive, so the interval does, and it holds on to the
  // instance. The output tells that the lock is taken.
  const script = `
    const { becomeInstance } = await import(${JSON.stringify(new URL('instance.ts', import.meta.url).href)})
    const instance = await becomeInstance(${JSON.stringify(folder)}, [])
    setInterval(() => instance, 1000)
    console.log('running')`
  const killed = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(killed.stdout, 'data')
  killed.kill('SIGKILL')
  await once(killed, 'exit')
  const next = await becomeInstance(folder, [])
  expect(next).toBeDefined()
  next?.retire()
  next?.release()
})

test.skipIf(process.platform === 'win32')(
  'only the person reaches the socket, however long the path of the folder',
  async () => {
    // With `/instance/socket` this is at least 116 bytes, above the limit of 100, so the socket
    // moves to the system's temporary folder.
    const deep = join(folder, 'x'.repeat(100))
    mkdirSync(deep)
    const instance = await becomeInstance(deep, [])
    expect(await becomeInstance(deep, [])).toBeUndefined()
    instance?.retire()
    instance?.release()

    const usual = await becomeInstance(folder, [])
    expect(statSync(join(folder, 'instance')).mode & 0o777).toBe(0o700)
    usual?.retire()
    usual?.release()
  },
)

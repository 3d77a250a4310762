/*
 * Tests `ConfigValues`, which holds the settings of many keys in one object, against a fake main
 * process whose file is the record `disk`. Values in `refused` cannot be written, and the key
 * 'unreadable' fails for reads and writes alike.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ConfigValues } from './configValues.ts'

let disk: Record<string, unknown>
let refused: unknown[]
let failures: string[]
let config: ConfigValues

const create = (isRemoteClient = false) =>
  new ConfigValues({
    invoke: (async (channel: string, { key, value }: { key: string; value: unknown }) => {
      await Promise.resolve()
      if (key === 'unreadable') throw new Error('damaged')
      if (channel === 'config:get') return disk[key]
      if (refused.includes(value)) throw new Error('disk full')
      disk[key] = value
      return undefined
    }) as never,
    isRemoteClient,
    onFailure: ({ message }) => void failures.push(message),
  })

beforeEach(() => {
  disk = { 'git.authorName': 'old', 'sidebar.colors': { a: 'red' } }
  refused = []
  failures = []
  config = create()
  // Keeps the entry: without a listener it would be deleted when its last write ends, and `shown`
  // would start a new read and answer undefined.
  config.subscribe('git.authorName', () => {})
})

const shown = () => config.get('git.authorName').value

test('a change shows at once and goes back to what is on the disk when it cannot be kept', async () => {
  refused = ['bad']
  // Writes of one key run one after the other, so 'good' is already persisted when 'bad' fails and
  // falls back to it.
  const writes = [config.set('git.authorName', 'good'), config.set('git.authorName', 'bad')]
  expect(shown()).toBe('bad')
  await Promise.all(writes)
  expect([shown(), disk['git.authorName']]).toEqual(['good', 'good'])
  expect(failures).toEqual(['[config] failed to persist "git.authorName": disk full'])
})

test('a change of a map keeps what was in it before the page had read it', async () => {
  await config.change('sidebar.colors', (colors) => ({ ...(colors as object), b: 'blue' }))
  expect(disk['sidebar.colors']).toEqual({ a: 'red', b: 'blue' })

  const unreadable = config.get('unreadable')
  // The entry is a snapshot taken before the read has ended. Updates put a new object in its
  // place, so this one stays as it was.
  expect(unreadable.loaded).toBe(false)
  await config.change('unreadable', () => ({ b: 'blue' }))
  expect(disk).not.toHaveProperty('unreadable')
  expect(failures).toEqual(['[config] failed to persist "unreadable": its value could not be read'])
})

test('a setting that nobody looks at any more is read anew', async () => {
  const stop = config.subscribe('sidebar.colors', () => {})
  const writing = config.set('sidebar.colors', 'mine')
  stop()
  // The write is still pending, so ending the last subscription has not removed the entry.
  expect(config.get('sidebar.colors').value).toBe('mine')
  await writing
  disk['sidebar.colors'] = 'of the main process'
  // The entry went when the write ended, so this call starts a new read, whose answer comes later.
  config.get('sidebar.colors')
  await vi.waitFor(() => expect(config.get('sidebar.colors').value).toBe('of the main process'))
})

test('a phone changes no setting of the desktop', async () => {
  config = create(true)
  config.subscribe('git.authorName', () => {})
  await config.set('git.authorName', 'phone')
  // The refusal comes only after the first read, so 'old' is there to go back to and needs no
  // further waiting.
  expect([shown(), disk['git.authorName']]).toEqual(['old', 'old'])
  expect(failures[0]).toContain('local to the desktop')
})

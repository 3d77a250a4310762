/*
 * Tests `ConfigValue` against a fake main process whose file is the variable `disk`. The fake
 * reads and replaces `disk`, and `refused` and `isReadable` make it fail. Each test starts from a
 * fresh `setting` and steers it through these shared variables.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ConfigValue } from './configValue.ts'

let disk: unknown
let refused: unknown[]
let isReadable: boolean
let failures: string[]
let announce: () => void
let setting: ConfigValue

const create = (isRemoteClient = false) => {
  const created = new ConfigValue('sidebar.colors', {
    invoke: (async (channel: string, { value }: { value: unknown }) => {
      // Gives way once, so that a call never ends at once and a read answers what `disk` holds at
      // that later moment.
      await Promise.resolve()
      if (!isReadable) throw new Error('damaged')
      if (channel === 'config:get') return disk
      if (refused.includes(value)) throw new Error('disk full')
      disk = value
      // The page's own writes are announced like those of another window, so following them must
      // not bring an older value back.
      announce()
      return undefined
    }) as never,
    isRemoteClient,
    follow(onChange) {
      announce = onChange
      return () => {}
    },
    onFailure: ({ message }) => void failures.push(message),
  })
  created.subscribe(() => {})
  return created
}

beforeEach(() => {
  disk = 'old'
  refused = []
  isReadable = true
  failures = []
  setting = create()
})

const shown = () => setting.getState().value?.held

test('a change shows at once and goes back to what is on the disk when it cannot be kept', async () => {
  refused = ['bad']
  // Both are under way together. As 'bad' is the last change, its failure restores the stored
  // value, which the write of 'good' has set by then.
  const writes = [setting.set('good'), setting.set('bad')]
  expect(shown()).toBe('bad')
  await Promise.all(writes)
  expect([shown(), disk]).toEqual(['good', 'good'])
  expect(failures).toEqual(['[config] failed to persist "sidebar.colors": disk full'])
})

test('a change made elsewhere shows, but never in place of what the person enters meanwhile', async () => {
  await vi.waitFor(() => expect(shown()).toBe('old'))
  disk = 'of another window'
  announce()
  await vi.waitFor(() => expect(shown()).toBe('of another window'))

  const values: unknown[] = []
  setting.subscribe(() => values.push(shown()))
  await Promise.all(['a', 'ab', 'abc'].map((text) => setting.set(text)))
  await vi.waitFor(() => expect(values.length).toBeGreaterThan(3))
  // The set drops repeats, so this checks that nothing but the typed texts has shown, such as 'of
  // another window'.
  expect([...new Set(values)]).toEqual(['a', 'ab', 'abc'])
})

test('a change of a map keeps what was in it before the page had read it', async () => {
  disk = { a: 'red' }
  await create().change((colors) => ({ ...(colors as object), b: 'blue' }))
  expect(disk).toEqual({ a: 'red', b: 'blue' })

  // When the read fails, `change` does not call its function, so 'green' cannot replace a map that
  // was never seen.
  isReadable = false
  await create().change(() => ({ c: 'green' }))
  expect(disk).toEqual({ a: 'red', b: 'blue' })
  expect(failures).toEqual(['[config] failed to persist "sidebar.colors": its value could not be read'])
})

test('a phone changes no setting of the desktop', async () => {
  setting = create(true)
  await setting.set('phone')
  // The refusal can come before the first read has ended, while the stored value is still
  // undefined, so 'old' has to be waited for.
  await vi.waitFor(() => expect([shown(), disk]).toEqual(['old', 'old']))
  expect(failures[0]).toContain('local to the desktop')
})

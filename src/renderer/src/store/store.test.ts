/*
 * Checks when a store starts and stops following its source, and which stores survive a limit, by
 * comparing logs and creation numbers.
 */
import { expect, test } from 'vitest'
import { Store, storePerKey } from './store.ts'

test('a store follows its source as long as anybody listens, and tells of other values only', () => {
  const log: string[] = []
  const store = new Store(0, () => {
    log.push('follows')
    return () => log.push('rests')
  })
  const stops = ['a', 'b'].map((name) => store.subscribe(() => log.push(`${name} ${store.getState()}`)))
  store.set(1)
  store.set(1)
  stops[0]!()
  // A second stop must neither end the following early nor log anything.
  stops[0]!()
  store.set(2)
  stops[1]!()
  expect(log).toEqual(['follows', 'a 1', 'b 1', 'b 2', 'rests'])
})

test('of stores that take much memory, those stay that were asked for last', () => {
  let created = 0
  const storeOf = storePerKey(() => new Store(++created), 2)
  // With two kept, 'c' pushes out 'b', which comes back as number 4.
  const numbers = ['a', 'b', 'a', 'c', 'a', 'b'].map((key) => storeOf(key).getState())
  expect(numbers).toEqual([1, 2, 1, 3, 1, 4])
})

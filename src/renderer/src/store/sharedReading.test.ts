/*
 * Lets a value be published while a reading is under way, then fails that reading.
 */
import { expect, test } from 'vitest'
import { SharedReading } from './sharedReading.ts'

test('a reading that fails after the value has changed is done again, and its failure does not show', async () => {
  const answers = [Promise.withResolvers<string>(), Promise.withResolvers<string>()]
  let asked = 0
  const reading = new SharedReading({ read: () => answers[asked++]!.promise })
  const done = reading.reload()
  // Marks the running reading as outdated, so its failure leads to a second `read` within the same
  // `done`.
  reading.publish('changed')
  answers[0]!.reject(new Error('The answer came too late'))
  answers[1]!.resolve('read again')
  await done
  expect(reading.getState()).toEqual({ value: 'read again', error: null })
})

/*
 * Settles three requests by hand to pin down when `answerTogether` lets each caller go on: a
 * success waits for its whole group, a rejection does not.
 */
import { expect, test } from 'vitest'
import { answerTogether } from './answerTogether.ts'

test('what is asked for in one go is there in one go, and a failure holds nobody up', async () => {
  const requests = Array.from({ length: 3 }, () => Promise.withResolvers<string>())
  const told: string[] = []
  const all = requests.map(({ promise }) =>
    answerTogether(promise).then(
      (answer) => told.push(answer),
      () => told.push('failed'),
    ),
  )
  requests[0]!.resolve('first')
  requests[1]!.reject(new Error('damaged'))
  await new Promise((done) => setTimeout(done))
  expect(told).toEqual(['failed'])

  // The timer has emptied the group by now, so this request does not wait for the third, which is
  // still open.
  const later = await answerTogether(Promise.resolve('asked later'))
  expect(later).toBe('asked later')
  requests[2]!.resolve('last')
  await Promise.all(all)
  expect(told).toEqual(['failed', 'first', 'last'])
})

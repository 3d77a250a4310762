/*
 * Checks on a faked clock that thoughtMs runs from the first reasoning piece to the first text:
 * 3000 - 0, unchanged by the text at 9000.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Answer } from './answer.ts'

test('an answer knows how long the model thought before it wrote', () => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const answer = new Answer()
  answer.addReasoning({ type: 'reasoning-delta', text: 'Hm' })
  vi.setSystemTime(3000)
  answer.addText('It is')
  vi.setSystemTime(9000)
  answer.addText(' so.')
  expect(answer.thoughtMs).toBe(3000)
})

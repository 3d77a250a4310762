/*
 * Checks how a copied secret is taken back, using a clipboard that is one variable and timers that
 * ring when the test calls them.
 */
import { expect, test, vi } from 'vitest'
import { createVaultClipboard } from './vaultClipboard.ts'

/** A desktop whose person also copies other things. */
function open(clearAfterMs?: number) {
  let text = ''
  const clipboard = {
    read: async () => text,
    write: vi.fn<(written: string) => Promise<void>>(async (written) => void (text = written)),
  }
  const timers = new Map<unknown, () => void>()
  const vault = createVaultClipboard(clipboard, {
    clearAfterMs,
    setTimer(run) {
      const timer = Symbol('timer')
      timers.set(timer, run)
      return timer
    },
    clearTimer: (timer) => void timers.delete(timer),
  })
  return { ...vault, clipboard, timers, copyElsewhere: (written: string) => void (text = written) }
}

test('a copied secret leaves the clipboard after its time, which begins anew with the next one', async () => {
  const { copy, flush, clipboard, timers } = open()
  expect(await copy('first')).toEqual({ clearsInSeconds: 30 })
  // Kept aside because the second copy removes this timer from the map.
  const [firstEnds] = [...timers.values()]
  await copy('second')
  expect(timers.size).toBe(1)
  // It may have rung while the second was being copied.
  firstEnds!()
  // The first callback belongs to a replaced secret and changes nothing. This one clears the
  // clipboard, and `flush` waits for its turn to finish.
  for (const end of timers.values()) end()
  await flush()
  // Never the empty text, in whose place clipboard managers put the secret again.
  expect(clipboard.write.mock.calls).toEqual([['first'], ['second'], [' ']])
})

test('it leaves at once when the application ends, and what was copied since stays', async () => {
  const { copy, flush, clipboard, timers, copyElsewhere } = open(400)
  // 400 ms would round to 0 seconds, so the answer is raised to 1.
  expect(await copy('secret')).toEqual({ clearsInSeconds: 1 })
  await flush()
  // The second call finds no copied secret left to take back.
  await flush()
  expect([clipboard.write.mock.lastCall, timers.size]).toEqual([[' '], 0])

  await copy('secret')
  copyElsewhere('a shopping list')
  await flush()
  // The clipboard no longer matches the fingerprint of the secret, so no blank is written over it.
  expect(await clipboard.read()).toBe('a shopping list')
})

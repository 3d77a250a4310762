/*
 * Exercises the prompt history through its hook and its plain function, and reads the browser's
 * storage to see what is kept. The second test fills the history and then makes storage refuse
 * large writes.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { getRendererDeviceId } from '../../store/index.ts'
import { recordPrompt, usePromptHistory } from './promptHistory.ts'
import { updateDraft } from './sessionDrafts.ts'

const keyOf = (sessionId: string) => `loomdesk.prompt-history.${getRendererDeviceId()}.${sessionId}`

test('a session remembers each of its prompts once, also after a reload', () => {
  // The number 7 is dropped on loading, because only strings are kept.
  localStorage.setItem(keyOf('a'), '["older", 7, "build"]')
  localStorage.setItem(keyOf('b'), 'damaged')
  const { result } = renderHook(() => ({ a: usePromptHistory('a'), b: usePromptHistory('b') }))
  act(() => {
    // The trimmed "build" moves from its old place to the end, and the blank prompt is ignored.
    for (const prompt of ['lint', ' build ', '  ']) result.current.a.record(prompt)
  })
  expect(result.current.a.history).toEqual(['older', 'lint', 'build'])
  expect(result.current.a.search(' LI ')).toEqual(['lint'])
  act(() => result.current.a.deletePrompt('older'))
  expect(localStorage.getItem(keyOf('a'))).toBe('["lint","build"]')
  expect(result.current.b.history).toEqual([])
  act(() => result.current.a.clearHistory())
  expect(localStorage.getItem(keyOf('a'))).toBeNull()
})

test('earlier prompts take little room, and give it up for a draft', () => {
  // Each prompt has about 10,000 characters. Four earlier ones fit into 50,000, a fifth would not,
  // so five remain with the newest.
  for (let number = 0; number < 20; number++) recordPrompt('long', `${number} ${'word '.repeat(2000)}`)
  const stored = localStorage.getItem(keyOf('long'))!
  expect([stored.includes('19 word'), stored.length < 70_000]).toEqual([true, true])

  const { setItem } = localStorage
  vi.spyOn(localStorage, 'setItem').mockImplementation((key, value) => {
    const others = Object.entries(localStorage).filter(([other]) => other !== key)
    // A history of some 50,000 characters and a draft of 40,000 exceed this limit together.
    if (others.join('').length + value.length > 80_000) throw new DOMException('Full', 'QuotaExceededError')
    setItem(key, value)
  })
  updateDraft('s', { text: 'y'.repeat(40_000) })
  expect(localStorage.getItem(`loomdesk.draft.${getRendererDeviceId()}:s`)).toContain('yyy')
  vi.restoreAllMocks()
})

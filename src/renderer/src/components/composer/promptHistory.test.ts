/*
 * Runs the history hook for two sessions against prepared storage, one entry readable and one
 * damaged, and checks both the list and what is stored.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { getRendererDeviceId } from '../../store/index.ts'
import { usePromptHistory } from './promptHistory.ts'

const keyOf = (sessionId: string) => `loomdesk.prompt-history.${getRendererDeviceId()}.${sessionId}`

test('a session remembers each of its prompts once, also after a reload', () => {
  // Stored before the hook runs, since a session's history is loaded on first use; the 7 is
  // dropped.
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

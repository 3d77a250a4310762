/*
 * Checks both ends of `startReview`: a refused start gives the command back as a draft, and a
 * successful one opens the session and records the command.
 */
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import type { Workbench } from '../../contributions/index.ts'
import { usePromptHistory } from '../sessions/promptHistory.ts'
import { readDraft } from '../sessions/sessionDrafts.ts'
import { renderHook } from '@testing-library/react'
import { startReview } from './startReview.ts'

test('a review opens, and its command can be had again', async () => {
  const opened: string[] = []
  // Only `openSession` is used by the code under test, hence the cast.
  const workbench = { openSession: (id: string) => void opened.push(id) } as unknown as Workbench
  bridge.answer({ 'session:startDoverOvoder': () => Promise.reject(new Error('DOVEROVODER_MODEL_REQUIRED')) })
  await startReview(workbench, 's', 'src/auth')
  expect(readDraft('s').text).toBe('/doverovoder src/auth')

  bridge.answer({ 'session:startDoverOvoder': () => ({ id: 'review' }) as never })
  await startReview(workbench, 's', 'src/auth')
  // Without a scope the command is trimmed to "/doverovoder".
  await startReview(workbench, 's')
  expect(opened).toEqual(['review', 'review'])
  const { result } = renderHook(() => usePromptHistory('s'))
  // Three calls leave two entries, because the refused one is not recorded.
  expect(result.current.history).toEqual(['/doverovoder src/auth', '/doverovoder'])
})

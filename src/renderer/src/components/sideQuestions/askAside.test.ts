import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import type { Workbench } from '../../contributions/index.ts'
import { askAside } from './askAside.ts'

test('a question that was written already is asked at once, and stays in the dialog when that fails', async () => {
  const asked: string[] = []
  const kept: unknown[] = []
  const openDialog = (_: unknown, { initialText }: { initialText: string }) => kept.push(initialText)
  const workbench = { openDialog } as unknown as Workbench
  bridge.answer({
    'sideQuestion:create'({ question }) {
      if (question === 'Why?') throw new Error('The disk is full.')
      asked.push(question)
      return {} as never
    },
  })
  await askAside(workbench, 'a', 'What is this?')
  expect([asked, kept]).toEqual([['What is this?'], []])
  await askAside(workbench, 'a', 'Why?')
  // The failed question never reaches `asked`, and the first one, which succeeded, opened no
  // dialog.
  expect([asked, kept]).toEqual([['What is this?'], ['Why?']])
})

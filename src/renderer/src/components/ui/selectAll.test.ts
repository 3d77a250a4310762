/*
 * Sends Ctrl+A to one element at a time and reads whether it was handled and what is selected.
 */
import { expect, test } from 'vitest'
import { installSelectAll } from './selectAll.ts'

function press(name: string): [isHandled: boolean, selected: string] {
  const event = new KeyboardEvent('keydown', { key: 'a', ctrlKey: true, bubbles: true, cancelable: true })
  document.querySelector(name)!.dispatchEvent(event)
  return [event.defaultPrevented, String(getSelection())]
}

test('“Select all” leaves the labels of the window alone', () => {
  installSelectAll()
  document.body.innerHTML =
    '<button>Archive</button><div role="log" tabindex="0"><p>Said.</p></div><textarea></textarea>'
  expect(press('button')).toEqual([true, ''])
  expect(press('textarea')).toEqual([false, ''])
  // Comes last, since its selection would remain and show up in the answers of the others.
  expect(press('[role=log]')).toEqual([true, 'Said.'])
})

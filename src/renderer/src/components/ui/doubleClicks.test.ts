/*
 * Checks the guard against double clicks on real buttons in the document, with clicks whose
 * `detail` gives their place in a quick series. The guard is installed once for both tests, and
 * each button writes its name into a shared list that is emptied before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { installDoubleClickGuard } from './doubleClicks.ts'

const clicks: string[] = []

function add(name: string, onClick = () => {}): HTMLElement {
  const button = document.createElement('button')
  button.append(document.createElement('i'))
  button.addEventListener('click', () => {
    clicks.push(name)
    onClick()
  })
  document.body.append(button)
  return button
}

const click = (element: Element | null, detail: number) =>
  element?.dispatchEvent(new MouseEvent('click', { detail, bubbles: true, cancelable: true }))

installDoubleClickGuard()
beforeEach(() => void clicks.splice(0))

test('the second half of a double click reaches nothing that has come in the place of what was pressed', () => {
  const open = add('open', () => open.remove())
  click(open.firstElementChild, 1)
  const remove = add('remove')
  // Stopped, because the button pressed before has left the page. The same button takes the next
  // click with `detail` 1.
  click(remove, 2)
  expect(clicks).toEqual(['open'])
  click(remove, 1)
  expect(clicks).toEqual(['open', 'remove'])
})

test('a button whose icon changes can be pressed fast', () => {
  // Each press removes the very icon that was clicked, but the guard remembers the button around
  // it, which stays.
  const toggle = add('toggle', () => toggle.replaceChildren(document.createElement('i')))
  for (const detail of [1, 2, 3]) click(toggle.firstElementChild, detail)
  expect(clicks).toHaveLength(3)
})

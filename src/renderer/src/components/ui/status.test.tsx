/*
 * Checks the numbers a progress bar reports against the width it draws, then the names of task
 * statuses in two languages.
 */
import { act, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { setLanguage } from '../../i18n/index.ts'
import { Progress, Spinner, TaskStatusIcon, TaskStatusPill, type TaskStatus } from './index.ts'

// Values are held between 0 and the total, and a total below 0 counts as 0. So 99 of 10 becomes 10
// of 10, and 2 of -1 becomes 0 of 0, drawn at 0% without dividing.
test.for([
  { value: 3, total: 4, max: '4', now: '3', width: '75%' },
  { value: 99, total: 10, max: '10', now: '10', width: '100%' },
  { value: 0, total: 0, max: '0', now: '0', width: '0%' },
  { value: 2, total: -1, max: '0', now: '0', width: '0%' },
])('a bar of $value in $total is $width full', ({ value, total, max, now, width }) => {
  render(<Progress value={value} total={total} label="Steps" />)
  const bar = screen.getByRole('progressbar', { name: 'Steps' })
  expect(bar.getAttribute('aria-valuemax')).toBe(max)
  expect(bar.getAttribute('aria-valuenow')).toBe(now)
  expect((bar.firstChild as HTMLElement).style.width).toBe(width)
})

test('the status of a task reads the same as an icon and as a pill, and follows the language at once', async () => {
  const statuses: TaskStatus[] = ['pending', 'in_progress', 'done', 'blocked', 'dropped']
  render(
    <>
      <Spinner />
      {statuses.map((status) => (
        <p key={status}>
          <TaskStatusIcon status={status} />
          <TaskStatusPill status={status} />
        </p>
      ))}
    </>,
  )
  expect(read()).toEqual([
    'Loading…',
    'Pending Pending',
    'In progress In progress',
    'Done Done',
    'Blocked Blocked',
    'Dropped Dropped',
  ])

  // Wrapped in act so that the components have rendered again before they are read.
  await act(() => setLanguage('es'))
  expect(read().slice(0, 3)).toEqual(['Cargando…', 'Pendiente Pendiente', 'En curso En curso'])
  // The language outlives this test, so it is set back.
  await act(() => setLanguage('en'))
})

function read(): string[] {
  // Each icon is paired with the text of its own paragraph, which is the pill's word: the icon's
  // name is only an attribute.
  const tasks = screen.getAllByRole('img').map((icon) => `${nameOf(icon)} ${icon.closest('p')!.textContent}`)
  return [nameOf(screen.getByRole('status')), ...tasks]
}

const nameOf = (element: Element) => element.getAttribute('aria-label') ?? ''

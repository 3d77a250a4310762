import { expect, test } from 'vitest'
import { countDaysLate, readLocalDate } from './checklistDates.ts'

test.each([
  { dueDate: '2026-12-31', endDate: null, days: 2 },
  { dueDate: '2026-12-31', endDate: '2026-12-30', days: -1 },
  { dueDate: '2026-03-28', endDate: '2026-03-30', days: 2 },
  { dueDate: null, endDate: '2026-12-30', days: undefined },
])('a task due on $dueDate that has ended on $endDate is $days days late', ({ days, ...item }) => {
  expect(countDaysLate(item, '2027-01-02')).toBe(days)
})

test('it is still today shortly before midnight, wherever the person is', () => {
  expect(readLocalDate(new Date(2026, 0, 5, 23, 30))).toBe('2026-01-05')
})

/*
 * Feeds listTexts a spreadsheet and a PDF and compares the lines: a row becomes one line joined by
 * " · ", a formula gets a leading "=", and title, column widths, heading level and list order
 * leave no text.
 */
import { expect, test } from 'vitest'
import { listTexts } from './listTexts.ts'

test('whoever is asked about a file reads what will stand in it', () => {
  const sheet = {
    name: 'January',
    headers: ['Bread', 'Loaves'],
    rows: [
      ['Rye', 120],
      ['All', { formula: 'SUM(B2:B2)' }],
    ],
  }
  expect(listTexts({ format: 'xlsx', title: 'Orders', sheets: [{ ...sheet, columnWidths: [9, 9] }] })).toEqual([
    'January',
    'Bread · Loaves',
    'Rye · 120',
    'All · =SUM(B2:B2)',
  ])
  const blocks = [
    { type: 'heading', level: 1, text: 'Bread' },
    { type: 'list', ordered: true, items: ['Rye', 'Wheat'] },
  ]
  expect(listTexts({ format: 'pdf', title: 'Orders', blocks })).toEqual(['Bread', 'Rye · Wheat'])
})

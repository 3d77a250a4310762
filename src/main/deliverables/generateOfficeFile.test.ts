/*
 * Checks that a title is not repeated when the first heading says the same.
 */
import { expect, test } from 'vitest'
import { generateOfficeFile } from './generateOfficeFile.ts'

test.each([
  ['its title', ' Sales  2026', 1],
  ['another heading', 'Sales', 2],
])('a text that begins with %s has its title once', async (_, text, headings) => {
  // The renderer returns the HTML itself, so the headings can be counted without a real PDF.
  const blocks = [{ type: 'heading', level: 1, text } as const, { type: 'paragraph', text: 'All is well.' } as const]
  const { content } = await generateOfficeFile({ format: 'pdf', title: 'Sales 2026', blocks }, async (html) =>
    Buffer.from(html),
  )
  expect(Buffer.from(content).toString().match(/<h\d>/g)).toHaveLength(headings)
})

/*
 * Checks how text, images and attached files become the content of one message, with and without a
 * loader for the files.
 */
import { expect, test } from 'vitest'
import { buildInitialUserContent } from './index.ts'

test('a message without attachments is its text', async () => {
  // The blank image yields no block, so the bare string comes back, not a list with one text
  // block.
  await expect(buildInitialUserContent('Hello', [' '], [])).resolves.toBe('Hello')
})

test('images and files follow the text, and a file that cannot be read says so', async () => {
  const images = ['data:image/jpeg;base64,/9j/', 'AAAA']
  await expect(buildInitialUserContent('Look', images, ['src\\a.ts', 'gone'], load)).resolves.toEqual([
    { type: 'text', text: 'Look' },
    { type: 'image', mediaType: 'image/jpeg', data: '/9j/' },
    { type: 'image', mediaType: 'image/png', data: 'AAAA' },
    { type: 'file', path: 'src/a.ts', content: 'content of src\\a.ts' },
    { type: 'file', path: 'gone', content: 'Error fetching content: Path is not a file' },
  ])
  // The default loader rejects, and its message becomes the content of the file.
  await expect(buildInitialUserContent('Look', [], ['a'])).resolves.toMatchObject([
    {},
    { content: expect.stringContaining('File loading is not configured in this runtime.') },
  ])
})

async function load(path: string): Promise<string> {
  if (path === 'gone') throw new Error('Path is not a file')
  return `content of ${path}`
}

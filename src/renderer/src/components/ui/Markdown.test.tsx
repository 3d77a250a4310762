/*
 * Draws chat-like Markdown texts into a test DOM and checks what a person can see, click, focus
 * and copy. Links to the web go through a faked bridge, links to documents and files through
 * callbacks that fill arrays, and failures through the toast store, so each route is read back at
 * its own end. Several tests draw the same text in two ways, streaming and finished or whole and
 * in pieces, and demand the same visible text from both.
 */
import { render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { toastStore } from '../../store/toasts.ts'
import { Markdown } from './Markdown.tsx'
import { splitMarkdown } from './splitMarkdown.ts'

test('nothing in a reply runs, is loaded, or leads the window away', async () => {
  const opened: string[] = []
  bridge.answer({
    'system:openExternal': ({ url }) => {
      // Throws before the push, so a failed address is missing from `opened` and shows only as a
      // toast.
      if (url.includes('broken')) throw new Error('no browser')
      opened.push(url)
    },
  })
  const documents: string[] = []
  const { container } = render(
    <Markdown onOpenDocumentLink={(link) => documents.push(link)}>
      {
        '<script>alert(1)</script>\n\n[script](javascript:alert(1)) [web](HTTPS://example.org/a) [guide](docs/guide.md) [gone](https://broken.example) [here](#part)\n\n![pixel](https://tracker.example/p.png)'
      }
    </Markdown>,
  )
  // Without `readPicture` the picture becomes a link, so no `img` element may appear either.
  expect(container.querySelector('script, img, iframe')).toBeNull()
  // The parser empties the unsupported address, and `Link` then returns its bare children, which
  // have no link role.
  expect(screen.queryByRole('link', { name: 'script' })).toBeNull()

  const user = userEvent.setup()
  const isFollowed = new Map<string, boolean>()
  // React listens on this same container since the render, so its handlers have already run when
  // this reads `defaultPrevented`. The call below only keeps the test page in place.
  container.addEventListener('click', (event) => {
    isFollowed.set((event.target as Element).textContent, !event.defaultPrevented)
    event.preventDefault()
  })
  for (const name of ['web', 'guide', 'gone', 'pixel', 'here']) await user.click(screen.getByRole('link', { name }))
  expect([...isFollowed]).toEqual([
    ['web', false],
    ['guide', false],
    ['gone', false],
    ['pixel', false],
    ['here', false],
  ])
  expect(opened).toEqual(['https://example.org/a', 'https://tracker.example/p.png'])
  const web = screen.getByRole('link', { name: 'web' })
  await user.pointer([{ keys: '[MouseRight]', target: web }])
  // The right button also fires an auxiliary click, but `Link` answers that event only for button
  // 1, the middle one.
  expect(opened).toHaveLength(2)
  await user.pointer([{ keys: '[MouseMiddle]', target: web }])
  expect(opened).toHaveLength(3)
  expect(documents).toEqual(['docs/guide.md'])
  await waitFor(() => expect(toastStore.getState().at(-1)?.description).toContain('https://broken.example'))
})

test('what stands between detail tags reads as if they were not there', () => {
  const { container } = render(
    <Markdown stripDetailTags>{'<detalle>\n- one\n- two\n\n</detalle>\n\n<detalle></detalle>'}</Markdown>,
  )
  // Markdown takes a tag alone on its line as the start of an HTML block up to the next blank
  // line, so the list directly below it would otherwise be lost as a list.
  expect(screen.getAllByRole('listitem').map((item) => item.textContent)).toEqual(['one', 'two'])
  expect(container.textContent).not.toContain('detalle')
})

test('code is copied as it stands, and files open where there is a viewer', async () => {
  // The setup also puts in a clipboard stub, which `readText` below reads.
  const user = userEvent.setup()
  const files: string[] = []
  render(
    <Markdown onOpenFile={(path) => files.push(path)}>
      {'See `src/a.ts:12` or `npm test`.\n\n```ts\nconst a = 1\n```'}
    </Markdown>,
  )
  await user.click(screen.getByRole('button', { name: 'src/a.ts:12' }))
  expect(files).toEqual(['src/a.ts:12'])
  // The blank in it does not fit the file pattern, so it stays plain code.
  expect(screen.queryByRole('button', { name: 'npm test' })).toBeNull()

  await user.click(screen.getByRole('button', { name: 'Copy' }))
  expect(await navigator.clipboard.readText()).toBe('const a = 1\n')
  expect(screen.getByRole('button', { name: 'Copied' })).toBeTruthy()
})

test('code gets its colours, but not while it is being written', async () => {
  const code = '```ts\nconst a = 1\n```'
  const { rerender } = render(<Markdown streaming>{code}</Markdown>)
  // No child elements means no coloured spans: the last piece of a streaming text gets no language
  // for colouring.
  expect(screen.getByText('const a = 1').children).toHaveLength(0)
  rerender(<Markdown>{code}</Markdown>)
  expect((await screen.findByText('const')).className).toBe('hljs-keyword')
})

test('long code shows its beginning until somebody wants the rest, and is copied whole', async () => {
  const user = userEvent.setup()
  const lines = Array.from({ length: 50 }, (_, index) => `line ${index + 1}`).join('\n')
  render(<Markdown>{`\`\`\`\n${lines}\n\`\`\``}</Markdown>)
  const code = screen.getByLabelText('Code')
  // The code ends in a line break, so splitting gives 51 parts; 51 - 1 - 30 leaves 20 hidden, the
  // number on the button below.
  expect(code.textContent).toMatch(/line 30$/)
  // Copied while still folded, to show that the button takes the whole code and not the visible
  // part.
  await user.click(screen.getByRole('button', { name: 'Copy' }))
  expect(await navigator.clipboard.readText()).toBe(`${lines}\n`)
  await user.click(screen.getByRole('button', { name: '20 more lines' }))
  expect(code.textContent).toBe(`${lines}\n`)
})

test.each([
  ['behind a sentence', 'The file:\n```ts\n'],
  ['behind other code', '```\na\n```\n\n~~~ js title\n'],
  ['in a list', '1. The file\n\n   ```ts\n'],
])('long code looks the same while it grows %s', (_, beginning) => {
  // 2000 lines of 15 characters make 30,000, above the 20,000 from which a streaming text is
  // searched for growing code. The three blanks are the indent of the list item, but belong to the
  // code in the other cases.
  const text = `${beginning}${'   const a = 1\n'.repeat(2000)}const`
  const [growing, whole] = [true, false].map((streaming) => {
    const { container, unmount } = render(<Markdown streaming={streaming}>{text}</Markdown>)
    const shown = container.textContent.replaceAll('\n', '')
    unmount()
    return shown
  })
  expect(growing).toBe(whole)
})

test('a text that nobody could read as markdown shows as it stands', () => {
  // 3000 quote marks exceed the 200 markers that `Piece` lets through to the parser.
  const text = `${'>'.repeat(3000)} deep`
  render(<Markdown>{text}</Markdown>)
  expect(screen.getByText(text)).toBeTruthy()
})

test('a footnote leads to its own note and back, also when another message counts the same', async () => {
  const user = userEvent.setup()
  const address = location.href
  // Both texts number their note 1; only the prefix from `useId` keeps the ids apart.
  for (const name of ['First', 'Second']) render(<Markdown>{`${name}[^1]\n\n[^1]: Note of ${name}`}</Markdown>)
  const mark = screen.getAllByRole('link', { name: '1' })[1]!
  await user.click(mark)
  expect(document.activeElement?.textContent).toContain('Note of Second')
  await user.click(screen.getAllByRole('link', { name: 'Back to the text' })[1]!)
  expect([document.activeElement, location.href]).toEqual([mark, address])
})

test('a link to a heading leads there, however its name is written', async () => {
  const user = userEvent.setup()
  // Without signs, both headings read "whatsnewinaño1". The second is the first repeat and gets a
  // 1 behind it, "whatsnewinaño11", which is what the second link gives without its hyphens.
  const links = { first: 'whats-new-in-año-1', second: 'what-s-new-in-año-1-1' }
  const contents = Object.entries(links).map(([name, link]) => `[${name}](#${link})`)
  render(<Markdown>{`${contents.join(' ')}\n\n## What’s new in *año* 1?\n\n### What’s new in año 1\n\n`}</Markdown>)
  const headings = screen.getAllByRole('heading')
  for (const [index, name] of ['first', 'second'].entries()) {
    await user.click(screen.getByRole('link', { name }))
    expect(document.activeElement).toBe(headings[index])
  }
})

const long = 'A sentence that makes this paragraph long enough to be parsed by itself. '.repeat(7)

// The number is how many pieces are expected. A reference and its definition must share a piece,
// or the link would stay plain text.
test.each([
  ['paragraphs and headings', `${long}\n\n## Next\n\n${long}\n\nEnd`, 3],
  ['a fence with blank lines', `${long}\n\n\`\`\`ts\n${long}\n\nconst a = 1\n\`\`\`\n\n${long}`, 3],
  ['a fence of a list', `- \`\`\`\n  ${long}\n\n  a\n  \`\`\`\n\n${long}\n\n\`\`\`\nx\n\ny\n\`\`\``, 1],
  ['a loose list', `1. ${long}\n\n2. ${long}\n\n   more\n\n${long}`, 2],
  ['a link defined at the end', `See [the docs][d]. ${long}\n\n${long}\n\n[d]: https://example.org`, 1],
  ['code that looks like a fence', `\`\`\`one line\`\`\` ${long}\n\n\`\`\`\n${long}\n\nz\n\`\`\``, 2],
])('%s: pieces show what the whole text would', (_, text, count) => {
  const pieces = splitMarkdown(text)
  expect(pieces.join('')).toBe(text)
  expect(pieces).toHaveLength(count)
  const drawn = render(<Markdown>{text}</Markdown>).container.textContent
  // The added definition draws nothing, but keeps each piece from being split again, as in the
  // case with a link defined at the end.
  const apart = pieces.map((piece) => render(<Markdown>{`${piece}\n\n[x]: y`}</Markdown>).container.textContent)
  expect(drawn.replaceAll('\n', '')).toBe(apart.join('').replaceAll('\n', ''))
})

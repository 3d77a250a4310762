/*
 * Checks how a long index is shortened, what the memory prompt says about categories and the
 * team's folder, and what the `memoria` and `recordar` commands reply. `prepare` writes real files
 * into a test folder and returns the paths that the prompt and the commands take. The truncation
 * test needs no files, since `truncateEntrypoint` works on text alone.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join, sep } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createMemoryCommands } from './memoryCommands.ts'
import { buildMemoryPrompt, truncateEntrypoint } from './memoryPrompt.ts'

/**
 * Both paths are returned even where no file was written below them, so `prepare({})` also covers
 * memories that hold nothing yet.
 */
function prepare(files: Record<string, string>) {
  const root = useFolder()
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
  return { memoryDir: join(root, 'project') + sep, personalMemoryDir: join(root, 'personal') + sep }
}

const lines = (count: number, length = 10) => Array.from({ length: count }, () => 'x'.repeat(length)).join('\n')
const warning = (reason: string) =>
  `\n\n> WARNING: MEMORY.md is ${reason}. Only part of it was loaded. Keep index entries to one line under ~200 characters; move detail into topic files.`

test('an index that fits is loaded whole, and of a larger one as many whole lines as fit', () => {
  expect(truncateEntrypoint(`${lines(200)}\n\n`)).toBe(lines(200))
  expect(truncateEntrypoint(lines(201))).toBe(lines(200) + warning('201 lines (limit: 200)'))
  // Three lines of 10,000 characters with two breaks make 30,002 bytes. The cut at 25,000 falls
  // into the third line, so two whole lines stay.
  const tooLong = warning('30002 bytes (limit: 25000) — index entries are too long')
  expect(truncateEntrypoint(lines(3, 10_000))).toBe(lines(2, 10_000) + tooLong)
  // Both limits are passed, but the first 200 lines have just 20,199 bytes, so the line limit
  // alone decides what is kept.
  expect(truncateEntrypoint(lines(300, 100))).toBe(lines(200, 100) + warning('300 lines and 30299 bytes'))
  // Each sign takes three bytes: 8,333 of them fill 24,999, and the one byte left of the next sign
  // must not show up as a broken character.
  expect(truncateEntrypoint('€'.repeat(10_000))).toMatch(/^€{8333}\n\n> WARNING/)
})

test('agents hear of the subjects of each memory, and nothing where there are none', async () => {
  const withoutSubjects = await buildMemoryPrompt(prepare({}))
  expect(withoutSubjects).not.toContain('Categorías')
  expect(withoutSubjects).toMatch(/\n\nYour MEMORY\.md is empty\. Memories you save will show up here\.$/)

  const folders = prepare({
    'personal/CATEGORIAS.md': '# Mine\n\n- [style](style/INDICE.md) — How I write\n  Short.\n\n  Plain.\n# End\n',
    'project/CATEGORIAS.md': 'No entry.\n- [api](api/INDICE.md)\n',
  })
  // The project's entry has no summary, so its line ends after the dash and a space. Without a
  // team folder the section on saving follows at once.
  expect(await buildMemoryPrompt(folders)).toContain(`### Personal

- [style](${folders.personalMemoryDir}style/INDICE.md) — How I write
  Short.

### Proyecto

- [api](${folders.memoryDir}api/INDICE.md) — 

## How to save memories`)
})

test('agents hear where the memory of their team lies before it has any subject', async () => {
  // There is a person's file but no category, so the path has to come from the section on what to
  // remember.
  const folders = prepare({ 'team/personas/ana.md': '# Ana\n' })
  // The dot matches the separator, which differs between platforms.
  const teamMemoryDir = folders.memoryDir.replace(/project.$/, `team${sep}`)
  expect(await buildMemoryPrompt({ ...folders, teamMemoryDir })).toContain(`its memory at \`${teamMemoryDir}\``)
  expect(await buildMemoryPrompt(folders)).not.toContain('whole team')
})

test('a person can ask what is saved, and hears how to use a command that lacks its text', async () => {
  const { memoryDir } = prepare({
    'project/role.md': '---\nname: role\ndescription: Ana leads the shop\nmetadata:\n  type: user\n---\n\nAna.\n',
    'project/CATEGORIAS.md': '- [api](api/INDICE.md) — Calls\n',
    'project/api/INDICE.md': '- [Limits](limits.md) — 100 a minute\n',
    'project/api/MEMORY.md': '',
  })
  const run = async (name: string, input = '', language: 'en' | 'es' = 'en') => {
    const commands = createMemoryCommands({ memoryDir, getLanguage: () => language })
    return commands.find((command) => command.name === name)?.handler(input)
  }
  // `Object` turns a missing result into an empty object, so an unknown command fails at the
  // expectations and not at the destructuring.
  const { reply = '' } = Object(await run('memoria')) as { reply?: string }
  expect(reply).toContain("**The project's memory**")
  expect(reply).toContain('\n3 memories:\n')
  expect(reply).toContain('\n- `user` role.md — Ana leads the shop\n')
  expect(reply).toContain('\n- **api**: Calls\n  - [Limits](limits.md): 100 a minute')
  // White space alone counts as no text.
  expect(await run('recordar', ' \n', 'es')).toEqual({
    reply: 'Dime qué quieres que recuerde: `/recordar <lo que sea>`.',
  })
})

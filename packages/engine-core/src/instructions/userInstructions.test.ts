/*
 * Runs `UserInstructions` on real files in temporary folders, from the lists of commands and
 * skills to the texts and resources that are loaded. One project folder serves all checks.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { UserInstructions } from './userInstructions.ts'

test('a program finds commands, and as much of the skills as it has room for', () => {
  const folder = useFolder()
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  write('.tarvo/workflows/deploy.md', '---\ndescription: Ships it\n---\nRun the release.')
  write('.tarvo/skills/pdf/SKILL.md', '---\nassets: [big.txt, small.txt, tiny.txt]\n---\nRead the PDF.')
  write('.tarvo/skills/off/SKILL.md', '---\ndisabled: true\n---\nNever.')
  // The sizes are chosen against the default resource budget of 32,000: 20,000 and 15,000 make
  // 35,000, so `small` is left out, while `tiny` still fits with 25,000.
  for (const [name, length] of Object.entries({ big: 20_000, small: 15_000, tiny: 5_000 })) {
    write(`.tarvo/skills/pdf/${name}.txt`, 'x'.repeat(length))
  }
  // The home lies in another folder, so that what is found comes from the project.
  const instructions = new UserInstructions({ homeDir: join(useFolder(), '.tarvo') })

  expect(instructions.listRuntimeCommands(folder)).toEqual([
    { id: 'deploy', name: 'deploy', kind: 'workflow', description: 'Ships it', instructions: 'Run the release.' },
    { id: 'pdf', name: 'pdf', kind: 'skill', instructions: 'Read the PDF.' },
  ])
  expect(instructions.resolveRuntimeSlashCommand(folder, '/deploy now')).toBe('Run the release.\n\nnow')
  expect(instructions.resolveRuntimeSlashCommand(folder, '/gone now')).toBe('/gone now')

  expect(instructions.getPromptManifest(folder)).toEqual([{ id: 'pdf', name: 'pdf', source: 'project' }])
  // The single entry is longer than 10 characters as JSON, so not even the first one fits.
  expect(instructions.getPromptManifest(folder, { budgetChars: 10 })).toEqual([])
  // The id is found despite blanks and capitals, and the text is cut after four characters.
  expect(instructions.loadInstructions(folder, ' PDF ', 4)).toBe('Read')
  expect(instructions.loadInstructions(folder, 'gone')).toBeUndefined()
  const { resources, budget } = instructions.loadBundle(folder, 'pdf')
  expect(resources.map(({ path, chars }) => [path, chars])).toEqual([
    ['big.txt', 20_000],
    ['tiny.txt', 5_000],
  ])
  expect(budget).toMatchObject({ loadedResourceChars: 25_000, truncated: true })
  expect(() => instructions.loadBundle(folder, 'gone')).toThrow("Skill 'gone' is not available.")
})

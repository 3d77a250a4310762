/*
 * Writes skills and workflows into a temporary workspace and checks which of them the catalogue
 * offers to people and which to agents, then compares pairs of skill names directly.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { CommandCatalogue, isSameSkill } from './commandCatalogue.ts'

test('what people type for the application or a command takes a skill from nobody but them', () => {
  const workspacePath = useFolder()
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(workspacePath, path)), { recursive: true })
    writeFileSync(join(workspacePath, path), text)
  }
  for (const name of ['goal', 'review', 'deploy']) write(`.tarvo/skills/${name}/SKILL.md`, 'A skill.')
  write('.tarvo/workflows/review.md', 'A command.')
  // Being switched off, this workflow gives up its name, so the skill `deploy` replaces it among
  // the commands.
  write('.tarvo/workflows/deploy.md', '---\nenabled: false\n---\nA command.')

  const home = { homeDir: useFolder(), isIsolated: () => false, builtinIds: new Set(['goal']) }
  const { commands, skills, files } = new CommandCatalogue(home).list(workspacePath)
  expect(commands.map(({ id, kind }) => [id, kind])).toEqual([
    ['deploy', 'skill'],
    ['review', 'workflow'],
  ])
  // `goal` is built in and `review` belongs to a workflow, yet agents can still take up both
  // skills.
  expect(skills.map(({ id }) => id)).toEqual(['deploy', 'goal', 'review'])
  expect(files.filter(({ isHidden }) => isHidden)).toEqual([])
})

// Owners matter only when both names have one: `team:review` against `Review` compares just
// `review`.
test.each([
  ['Release Notes', '/release-notes', true],
  ['team:review', 'Review', true],
  ['review', 'team:review', true],
  ['team:review', 'other:review', false],
  ['review', 'preview', false],
])('%s and %s may mean the same skill: %s', (name, other, isSame) => {
  expect(isSameSkill(name, other)).toBe(isSame)
})

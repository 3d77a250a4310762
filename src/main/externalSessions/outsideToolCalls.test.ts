/*
 * Checks that calls of another program's agent are decided like those of the session's own agent.
 * A table of calls runs through one judge in a session of mode "auto", and the number of cards
 * shows which of them the person was asked about.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openToolUser } from '../../../test/support/toolUser.ts'
import { judgeFor } from './outsideToolCalls.ts'

test("another program's agent may do what the session's own one may", async () => {
  const { approvals, create, decide, project, root, takeCards } = await openToolUser()
  const judge = judgeFor(approvals, { sessionId: await create('auto') })
  const [inside, outside] = [join(project, 'a.txt'), join(root, 'b.txt')]
  const edit = { old_string: 'a', new_string: 'b' }
  const calls = [
    ['Read', { file_path: inside }, false],
    ['Read', { file_path: outside }, true],
    ['Grep', { pattern: 'key' }, false],
    ['Grep', { pattern: 'key', path: root }, true],
    ['Glob', { pattern: '**/*.ts' }, false],
    ['Glob', { pattern: `${root}/*` }, true],
    ['Glob', { pattern: '../*' }, true],
    ['Edit', { file_path: inside, ...edit }, false],
    ['Edit', { file_path: outside, ...edit }, true],
    ['Write', { file_path: inside, content: 'a' }, false],
    ['Bash', { command: 'npm test' }, true],
    // Whoever names a server like the application's own gets nothing by it.
    ['mcp__loomdesk__read_files', { files: [{ path: inside }] }, true],
    ['WebFetch', { url: 'https://example.com' }, true],
  ] as const
  // The tool and input stand on both sides only so that a failure shows which call it was.
  for (const [tool, input, isAsked] of calls) {
    await judge({ tool, input, folder: project })
    expect([tool, input, takeCards().length]).toEqual([tool, input, isAsked ? 1 : 0])
  }

  // This lasting permission must outweigh the later "deny" for the same command, while "rm -r ."
  // is still asked about and refused.
  decide('allow_always')
  await judge({ tool: 'Bash', input: { command: 'npm test' }, folder: project })
  decide('deny')
  expect(await judge({ tool: 'Bash', input: { command: 'npm test' }, folder: project })).toBeUndefined()
  expect(await judge({ tool: 'Bash', input: { command: 'rm -r .' }, folder: project })).toBe('denied by user')
})

/*
 * Lets an agent with the built-in tools work through a small repair in a real folder, with a
 * scripted model in place of a real one. The same run is made for two model ids, which get
 * different tools for editing. The approval callback decides by the engine's own access rules and
 * agrees to one file alone, so a single turn holds both an edit that goes through and one that is
 * refused. The test then compares the tool results, the questions asked and the files on disk.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AgentRuntime } from '@loomdesk/engine-agents'
import { decideToolAccess, quickScope } from '@loomdesk/engine-core/access'
import { createBuiltinToolsList } from '@loomdesk/engine-core/tools'
import type { RequestToolApproval } from '@loomdesk/engine-shared'
import { beforeEach, expect, test } from 'vitest'
import { callTool, ScriptedModel } from '../support/scriptedModel.ts'
import { useFolder } from '../support/folder.ts'

let folder: string

beforeEach(async () => {
  folder = useFolder()
  // The file has Windows line ends, while the edits below contain none or plain “\n”. The check at
  // the end sees whether the tools keep “\r\n”.
  await writeFile(join(folder, 'greet.mjs'), "const name = 'World'\r\nconsole.log('Helo ' + name)\r\n")
  await writeFile(join(folder, 'keep.txt'), 'as it is')
})

test.each([
  {
    modelId: 'claude-opus',
    fix: callTool('editor', { path: 'greet.mjs', old_text: 'Helo', new_text: 'Hello' }),
    damage: callTool('editor', { path: 'keep.txt', old_text: 'as it is', new_text: '' }, 'damage'),
  },
  {
    modelId: 'gpt-6',
    fix: callTool('apply_patch', {
      input:
        "*** Update File: greet.mjs\n const name = 'World'\n-console.log('Helo ' + name)\n+console.log('Hello ' + name)",
    }),
    damage: callTool('apply_patch', { input: '*** Delete File: keep.txt' }, 'damage'),
  },
])('$modelId searches, reads, edits what the person approves, and runs it', async ({ modelId, fix, damage }) => {
  // Without any folder that is open for writing, even a write inside the project is decided as
  // “ask”.
  const scope = { ...quickScope('normal', folder), writeRoots: [] }
  const asked: string[] = []
  // For unknown targets the list is empty and `decision` is undefined. That is not the path of the
  // greeting, so such a call would be refused.
  const requestToolApproval: RequestToolApproval = async ({ facts: { targets } }) => {
    const [decision] = decideToolAccess(targets === 'unknown' ? [] : targets, scope)
    asked.push(`${decision?.action} ${decision?.kind} ${decision?.path}`)
    return { approved: decision?.path === join(folder, 'greet.mjs'), reason: 'Leave it alone.' }
  }
  // One array is one turn of the model. The turn with `fix` and `damage` makes both calls
  // together, and the run goes on after the refusal.
  const model = new ScriptedModel(
    [callTool('search_codebase', { queries: ['Hel+o'] }), callTool('glob', { pattern: '*.mjs' })],
    [callTool('read_files', { files: [{ path: 'greet.mjs', start_line: 2 }] })],
    [fix, damage],
    [callTool('run_commands', { commands: ['echo ready', { command: process.execPath, args: ['greet.mjs'] }] })],
    ['It greets now.'],
  )
  const agent = new AgentRuntime({
    model,
    tools: createBuiltinToolsList({ cwd: folder, providerId: 'any', modelId, executorOptions: { scope: () => scope } }),
    toolPolicies: { editor: { autoApprove: false }, apply_patch: { autoApprove: false } },
    requestToolApproval,
  })
  const { status, outputText, messages } = await agent.run()

  expect({ status, outputText }).toStrictEqual({ status: 'completed', outputText: 'It greets now.' })
  const results = messages.flatMap(({ content }) => content.filter((part) => part.type === 'tool-result'))
  expect(results.map(({ output }) => output)).toMatchObject([
    [{ query: 'Hel+o', success: true, result: expect.stringContaining("console.log('Helo ' + name)") }],
    expect.stringContaining(join(folder, 'greet.mjs')),
    [{ query: 'greet.mjs', success: true, result: expect.stringMatching(/^2 \| console\.log\('Helo/) }],
    { success: true, result: expect.stringContaining('greet.mjs') },
    'Leave it alone.',
    [
      { query: 'echo ready', success: true, result: expect.stringContaining('ready') },
      { success: true, result: expect.stringContaining('Hello World') },
    ],
  ])
  // The strict comparison also shows that the searches, the reading and the commands never reached
  // the callback.
  expect(asked).toStrictEqual([`ask write ${join(folder, 'greet.mjs')}`, `ask write ${join(folder, 'keep.txt')}`])
  await expect(readFile(join(folder, 'greet.mjs'), 'utf8')).resolves.toBe(
    "const name = 'World'\r\nconsole.log('Hello ' + name)\r\n",
  )
  await expect(readFile(join(folder, 'keep.txt'), 'utf8')).resolves.toBe('as it is')
})

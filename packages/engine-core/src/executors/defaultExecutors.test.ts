/*
 * Runs the executors of `createDefaultExecutors` on real files, to check what the factory adds
 * around them: the shared scope, the forgetting of file indexes after a change, the refusal of a
 * missing working folder and the choice of a shell. The tests share `root`, which is set anew
 * before each one and holds an `app` folder with a `secret` file beside it.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { quickScope } from '../access/index.ts'
import { createDefaultExecutors } from './defaultExecutors.ts'

const context = { sessionId: 's', agentId: 'a', iteration: 1 }
let root: string

beforeEach(async () => {
  root = useFolder()
  await mkdir(join(root, 'app'))
  await writeFile(join(root, 'secret'), 'secret')
})

test('no executor leaves the scope of the session', async () => {
  const scope = quickScope('normal', join(root, 'app'))
  // An own scope of `undefined` counts as none, so `readFile` too must fall back to the session's.
  const { readFile, search, glob, bash, applyPatch, editor } = createDefaultExecutors({
    scope: () => scope,
    fileRead: { scope: undefined },
  })
  const outside = 'está fuera del alcance de la sesión'
  // The working folder is `root`, where the file does exist, so only the scope can refuse it.
  await expect(readFile({ path: 'secret' }, root, context)).rejects.toThrow(outside)
  await expect(editor({ path: 'secret', old_text: 's', new_text: '' }, root, context)).rejects.toThrow(outside)
  await expect(applyPatch({ input: '*** Delete File: secret' }, root, context)).rejects.toThrow(outside)
  await expect(bash?.('cat secret', root, context)).rejects.toThrow(outside)
  await expect(search('secret', root, context)).resolves.not.toContain(`${root}/secret`)
  await expect(glob('*', root, context)).resolves.toBe('No files found matching pattern: *')
})

test('an agent finds what it has just made, and nothing that it has removed', async () => {
  const { glob, bash, applyPatch, editor } = createDefaultExecutors()
  // Functions, so that no step starts before the glob that follows the previous one.
  const steps = [
    () => editor({ path: 'a.ts', new_text: '' }, root, context),
    () => bash?.({ command: process.execPath, args: ['-e', 'fs.writeFileSync("b.ts", "")'] }, root, context),
    () => applyPatch({ input: '*** Delete File: a.ts' }, root, context),
  ]
  const found: string[] = []
  for (const step of steps) {
    await step()
    // Leaves bare names: `/x/a.ts` becomes `a.ts`, and the heading goes.
    found.push((await glob('*.ts', root, context)).replaceAll(/^.*[/\\]|^Found.*\n\n/gm, ''))
  }
  // An index kept from the first glob would lack `b.ts` in the second.
  expect(found).toEqual(['a.ts', 'a.ts\nb.ts', 'b.ts'])
})

test('in a project folder that has gone, nothing is found, run or made again', async () => {
  const { readFile, search, glob, bash, applyPatch, editor } = createDefaultExecutors()
  const gone = join(root, 'gone')
  // `readFile` gets the full path of an existing file, so only the missing folder can stop it.
  const calls = [
    readFile({ path: join(root, 'secret') }, gone, context),
    search('secret', gone, context),
    glob('*', gone, context),
    bash?.('ls', gone, context),
    applyPatch({ input: '*** Add File: a\n+a' }, gone, context),
    editor({ path: 'a', new_text: '' }, gone, context),
  ]
  for (const call of calls) await expect(call).rejects.toThrow(`The working folder does not exist: ${gone}`)
  expect(existsSync(gone)).toBe(false)
})

test.each([undefined, 'pwsh'])('on Windows, commands need a PowerShell that works: %s', (shell) => {
  const { bash } = createDefaultExecutors({}, { platform: 'win32', resolvePowerShellRuntime: () => shell })
  expect(bash !== undefined).toBe(shell !== undefined)
})

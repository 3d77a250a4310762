/*
 * Runs a small program in a process of its own and checks its printed lines, its exit code and
 * that no process of its group is left.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const program = fileURLToPath(import.meta.resolve('../../tools/example.ts'))

test('a program of a few lines lets an agent work, takes a turn back, and ends with all that it has started', async () => {
  // detached makes the child lead a new process group whose id is its pid, which the negative pid
  // below relies on.
  const child = spawn(process.execPath, [program], { detached: true, stdio: ['ignore', 'pipe', 'inherit'] })
  const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'close')])
  expect(output.split(/\n+/)).toEqual([
    'It says hello.',
    'It says goodbye.',
    'added bye.txt Goodbye!',
    'added hello.txt Hello!',
    'One turn back:',
    'added hello.txt Hello!',
    expect.stringMatching(/^Write a greeting into hello\.txt\. \$0\.\d+$/),
    '',
  ])
  expect(code).toBe(0)
  // Its process group is empty.
  expect(() => process.kill(-(child.pid ?? 0), 0)).toThrow('ESRCH')
})

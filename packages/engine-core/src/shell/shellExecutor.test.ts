import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { quickScope } from '../access/index.ts'
import { SandboxPolicyError } from '../sandbox/index.ts'
import { createShellExecutor, executeShellCommands, type OutputStore } from './index.ts'

const context = { sessionId: 'session', agentId: 'agent', iteration: 1, toolCallId: 'call' }

/** So long that it can only end by force, and found by its number. */
const nap = `sleep 9${process.pid}`

let cwd: string

beforeEach(() => {
  cwd = useFolder()
})

function countNaps(): number {
  const running = execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' })
  // The number as a whole: a longer one belongs to another run of the tests.
  return running.match(new RegExp(`${nap}\\b.*`, 'g'))?.length ?? 0
}

class MemoryStore implements OutputStore {
  readonly contents: string[] = []

  async write({ content }: { content: string }): Promise<{ artifactId: string; sizeBytes: number }> {
    this.contents.push(content)
    return { artifactId: `art_${this.contents.length}`, sizeBytes: Buffer.byteLength(content) }
  }
}

describe.skipIf(process.platform === 'win32')('a command', () => {
  test('ends at its time limit with all that it started, and not before', async () => {
    const commands = [
      `echo x >> n; echo waiting; ${nap}`,
      `trap '' TERM; ${nap}`,
      // It makes a group of its own.
      `timeout 300 ${nap}`,
      'sleep 0.2; echo ok',
    ]
    const executor = createShellExecutor({ timeoutMs: 100 })
    const results = await executeShellCommands(commands, { executor, cwd, context, timeoutMs: 8_000 })
    const timedOut = { error: 'Command failed: Command timed out after 8000ms', success: false }
    expect(results).toMatchObject([
      { ...timedOut, result: 'waiting\n' },
      { ...timedOut, result: '' },
      { ...timedOut, result: '' },
      { result: 'ok\n', success: true },
    ])
    expect(readFileSync(join(cwd, 'n'), 'utf8')).toBe('x\n')
    await expect.poll(countNaps).toBe(0)
  })

  test('shows its last line, however much comes before, and the rest is kept within limits', async () => {
    const artifactStore = new MemoryStore()
    const executor = createShellExecutor({ artifactStore })
    const output = await executor('yes "a line" | head -c 50000000; echo; echo "FAIL: x"', cwd, context)
    expect(output).toMatch(/^a line\n[^]*\[\.\.\. output truncated: 50000009 chars total\. [^]*art_1[^]*\nFAIL: x\n$/)
    expect(output.length).toBeLessThan(31_000)
    const [kept = ''] = artifactStore.contents
    expect(kept).toMatch(/characters were not kept[^]*FAIL: x\n$/)
    expect(kept.length).toBeLessThan(11 * 1024 * 1024)
  })

  test('prints in the order of a terminal, and its exit code tells whether it succeeded', async () => {
    const executor = createShellExecutor()
    const command = "echo 1; echo 2 >&2; echo 3; echo 4 > /dev/stderr; printf '\\303'; sleep 0.05; printf '\\251'"
    await expect(executor(command, cwd, context)).resolves.toBe('1\n2\n3\n4\né')
    await expect(executor(`${command}; exit 3`, cwd, context)).rejects.toMatchObject({
      message: 'Command exited with code 3',
      output: '1\n2\n3\n4\né',
    })
    const separate = createShellExecutor({ combineOutput: false })
    await expect(separate('echo 1; echo 2 >&2', cwd, context)).resolves.toBe('1\n')
    await expect(separate('echo 1; echo 2 >&2; false', cwd, context)).rejects.toMatchObject({ output: '1\n2\n' })
  })

  test.each([`${nap} & echo started`, `${nap} > /dev/null 2>&1 & echo started`])(
    'leaves nothing of "%s"',
    async (line) => {
      const output = await createShellExecutor()(line, cwd, context)
      expect(output).toBe(
        'started\n[The command left processes running in the background. They were stopped. Start what has to go on with background_job.]',
      )
      await expect.poll(countNaps).toBe(0)
    },
  )

  test('does not wait for an answer that nobody gives', async () => {
    const command = 'read answer; echo "$?"; read password < /dev/tty || echo no terminal'
    await expect(createShellExecutor()(command, cwd, context)).resolves.toMatch(/^1\n[^]*no terminal\n$/)

    const git = `git -c user.name=a -c user.email=a -c core.editor=vi`
    const commit = createShellExecutor()(`git init -q; ${git} commit --allow-empty`, cwd, context)
    await expect(commit).rejects.toMatchObject({ output: 'Aborting commit due to empty commit message.\n' })
  })

  test('ends when its agent is stopped, and does not start after that', async () => {
    const stop = new AbortController()
    const executor = createShellExecutor()
    const run = executor(`touch started; ${nap}`, cwd, { ...context, signal: stop.signal })
    await expect.poll(countNaps).toBeGreaterThan(0)
    stop.abort(new Error('stopped'))
    await expect(run).rejects.toThrow('stopped')
    await expect.poll(countNaps).toBe(0)
    await expect(executor('touch late', cwd, { ...context, signal: stop.signal })).rejects.toThrow('stopped')
    await expect(executor('ls', cwd, context)).resolves.toBe('started\n')
  })

  test.each([
    ['while it runs', `timeout 300 ${nap} & sleep 0.5; kill -KILL $PPID; ${nap}`],
    ['as it starts', `: early; ${nap}`],
  ])('does not outlive an application that is killed %s', async (_, command) => {
    const script = `
      import processes from 'node:child_process'
      import { syncBuiltinESMExports } from 'node:module'
      const { spawn } = processes
      processes.spawn = (file, args, options) => {
        const child = spawn(file, args, options)
        if (String(args).includes(': early')) process.kill(process.pid, 'SIGKILL')
        return child
      }
      syncBuiltinESMExports()
      const { createShellExecutor } = await import(${JSON.stringify(import.meta.resolve('./index.ts'))})
      await createShellExecutor()(${JSON.stringify(command)}, '/', ${JSON.stringify(context)})`
    const application = spawn(process.execPath, ['--input-type=module', '-e', script])
    expect(await once(application, 'exit')).toEqual([null, 'SIGKILL'])
    await expect.poll(countNaps).toBe(0)
  })

  test('does not run where it may not', async () => {
    const outside = createShellExecutor({ scope: () => quickScope('normal', join(cwd, 'project')) })
    await expect(outside('touch ran', cwd, context)).rejects.toThrow(`No se puede leer "${cwd}"`)
    const isolated = createShellExecutor({ sandboxMode: 'required' })
    await expect(isolated('touch ran', cwd, context)).rejects.toThrow(SandboxPolicyError)
    const executor = createShellExecutor()
    await expect(executor('ls', cwd, context)).resolves.toBe('')
    await expect(executor('ls', join(cwd, 'gone'), context)).rejects.toThrow('The working folder does not exist')
  })

  test('sees the variables of its call, whose secrets nobody reads', async () => {
    const artifactStore = new MemoryStore()
    const executor = createShellExecutor({ env: { A: '1', B: '1' }, artifactStore, maxOutputChars: 20 })
    const runtime = { env: { B: 'secret' }, secrets: ['secret'] }
    await expect(executor({ command: 'printenv', args: ['A', 'B'] }, cwd, context, runtime)).resolves.toBe(
      '1\n[secret]\n',
    )
    await expect(executor('echo $A $B', cwd, context)).resolves.toBe('1 1\n')

    const command = 'printf "%s" 1234567 $B 12345678901 $B 1234567; false'
    await expect(executor(command, cwd, context, runtime)).rejects.toMatchObject({
      output: expect.stringMatching(/^1234567\[se\n.*\net\]1234567$/),
    })
    expect(artifactStore.contents).toEqual(['1234567[secret]12345678901[secret]1234567'])
  })

  test('shows nothing of a command with secrets while it runs, and stores no half of one', async () => {
    const shown: string[] = []
    const artifactStore = new MemoryStore()
    const secret = 'correct horse battery'
    const runtime = { env: { KEY: secret }, secrets: [secret] }
    // The stored output ends, and the rest begins again, in the middle of the secret.
    const command = `head -c ${10 * 1024 * 1024 - 10} /dev/zero | tr '\\0' x; printf "%s" "$KEY"; head -c 500 /dev/zero | tr '\\0' y`
    const limits = { artifactStore, maxOutputChars: 500 }
    const showOutput = (lastLines: string) => void shown.push(lastLines)
    const output = await createShellExecutor(limits)(command, cwd, { ...context, showOutput }, runtime)
    const everything = [output, ...artifactStore.contents, ...shown].join('\n')
    expect(shown).toEqual([])
    expect(/correct|horse|battery|tery/.exec(everything)?.[0]).toBeUndefined()
  })

  test('has run even when its long output cannot be saved', async () => {
    const artifactStore = { write: () => Promise.reject(new Error('disk full')) }
    const executor = createShellExecutor({ artifactStore, maxOutputChars: 10 })
    await expect(executor('echo beginning and end', cwd, context)).resolves.toMatch(/^begin\n[^]*\n end\n$/)
  })
})

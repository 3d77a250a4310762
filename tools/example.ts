/*
 * Gives a model server its answers, starts `examples/engine.ts` as a child process that learns the
 * server's address from its environment, and ends with the child's exit code. The answers must be
 * set before the child starts, and the server and folder must outlast it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { createRepository } from '../test/support/repository.ts'
import { projectRoot } from './process.ts'

// Runs the example of the engine with a pretend model, in a folder and a home of its own.
const folder = mkdtempSync(join(tmpdir(), 'loomdesk-example-'))
const project = createRepository(join(folder, 'project'))
const server = await startModelServer()
const write = (path: string, text: string) => ({
  call: 'editor',
  input: { path: join(project.folder, path), new_text: text },
})
server.play([write('hello.txt', 'Hello!\n'), 'It says hello.', write('bye.txt', 'Goodbye!\n'), 'It says goodbye.'])
try {
  const model = { MODEL_URL: server.url, MODEL: 'pretend-large' }
  // Home folders are looked up in HOME on Unix and in USERPROFILE on Windows.
  const env = { ...process.env, ...model, HOME: folder, USERPROFILE: folder }
  const child = spawn(process.execPath, [join(projectRoot, 'examples/engine.ts'), project.folder], {
    env,
    stdio: 'inherit',
  })
  const [code] = await once(child, 'exit')
  // The code is null when a signal ended the child, which counts as a failure.
  process.exitCode = Number(code ?? 1)
} finally {
  await server.close()
  rmSync(folder, { recursive: true, force: true })
}

/*
 * Checks reading through real files: which lines a model gets, when a picture is handed over, and
 * which file is opened when the name asked for only resembles an existing one. Each test starts
 * with its own `cwd` inside `root`, so whatever lies directly in `root` is outside the working
 * folder. The first two tests go through the `read` helper, the last calls `resolveReadableFile`
 * with a scope.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { quickScope } from '../access/index.ts'
import { createFileReadExecutor, resolveReadableFile, type FileReadOptions, type FileReadRequest } from './index.ts'

let root: string
let cwd: string

beforeEach(async () => {
  root = useFolder()
  cwd = join(root, 'app')
  await mkdir(cwd)
})

function read(request: FileReadRequest, options?: FileReadOptions, modelSupportsImages = true): Promise<unknown> {
  const context = { sessionId: 's', agentId: 'a', iteration: 1, metadata: { modelSupportsImages } }
  return createFileReadExecutor(options)(request, cwd, context)
}

test('a model reads a file, or the lines that it asks for', async () => {
  // The byte-order mark goes, the carriage return stays, and the final line feed does not count as
  // a fourth line.
  await writeFile(join(cwd, 'file'), '\uFEFFa\r\nb\nc\n')
  await expect(read({ path: 'file' })).resolves.toBe('1 | a\r\n2 | b\n3 | c')
  // An end beyond the file is cut down to its 3 lines, whereas a start beyond it is an error.
  await expect(read({ path: 'file', start_line: 2, end_line: 99 })).resolves.toBe('2 | b\n3 | c')
  await expect(read({ path: 'file', end_line: 1 }, { includeLineNumbers: false })).resolves.toBe('a\r')
  await expect(read({ path: 'file', start_line: 4 })).rejects.toThrow('No lines in the range 4-: the file has 3 lines.')
  await expect(read({ path: '.' })).rejects.toThrow('Path is not a file: .')
  await expect(read({ path: 'missing' })).rejects.toThrow('ENOENT')
  await writeFile(join(cwd, 'program'), 'a\0')
  await expect(read({ path: 'program' })).rejects.toThrow('not utf-8 text')
})

test('a picture goes to a model that takes pictures', async () => {
  // The capital extension shows that case does not matter. The content is 4 bytes, one more than
  // the limit of 3 below.
  await writeFile(join(cwd, 'a.PNG'), 'data')
  await expect(read({ path: 'a.PNG' })).resolves.toEqual([
    { type: 'text', text: 'Successfully read image' },
    { type: 'image', data: btoa('data'), mediaType: 'image/png' },
  ])
  await expect(read({ path: 'a.PNG' }, {}, false)).rejects.toThrow('Current model does not support image input')
  await expect(read({ path: 'a.PNG' }, { maxFileSizeBytes: 3 })).rejects.toThrow('too large: 4 bytes (max: 3 bytes)')
})

test('the file that looks the same is judged by the place where it lies', async () => {
  await writeFile(join(root, 'secret'), '')
  await writeFile(join(cwd, 'Ana\u2019s plan'), '')
  // The link lies in `cwd`, but its target is outside.
  await symlink('../secret', join(cwd, 'Ana\u2019s key'))
  const options = { scope: quickScope('normal', cwd) }
  await expect(resolveReadableFile(cwd, "Ana's plan", options)).resolves.toMatchObject({ size: 0 })

  // Whoever approves a call sees the name that was asked for.
  const approved = { ...options, approvalGranted: true }
  // The approval was for a name in `cwd`, and the link found instead leads to `root`. The folders
  // differ, so the approval no longer counts.
  await expect(resolveReadableFile(cwd, "Ana's key", approved)).rejects.toThrow('No se puede leer')
  // Asked for by its exact name, the link's target is what was judged from the start, so the
  // approval holds.
  await expect(resolveReadableFile(cwd, 'Ana\u2019s key', approved)).resolves.toEqual({
    path: join(cwd, 'Ana\u2019s key'),
    realPath: join(root, 'secret'),
    size: 0,
  })
  await writeFile(join(root, 'Ana\u2019s notes'), '')
  await expect(resolveReadableFile(cwd, "../Ana's notes", options)).rejects.toThrow('No se puede leer')
  // The lookalike lies in the same folder as the name approved, so the approval carries over.
  await expect(resolveReadableFile(cwd, "../Ana's notes", approved)).resolves.toMatchObject({ size: 0 })
})

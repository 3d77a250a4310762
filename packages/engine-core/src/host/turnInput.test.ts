/*
 * Runs turn preparation and the reading of attached files against folders written to disk,
 * covering path resolution, an aborted wait and the refusal of unsuitable files.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { loadUserFileContent, prepareTurnInput } from './turnInput.ts'

test('a message brings the files that it mentions and those that are attached, each once', async () => {
  const workspaceRoot = await createFolder({ 'notes.txt': '', 'app/main.ts': '', 'app/other.ts': '' })
  const config = { providerId: 'any', modelId: 'any', cwd: join(workspaceRoot, 'app'), workspaceRoot, mode: 'plan' }
  const userFiles = ['main.ts', join(workspaceRoot, 'elsewhere.txt')]
  const prompt = 'Compare @app/main.ts with @notes.txt, not with @missing.'
  const userMessage = expect.stringContaining(`<user_input mode="plan">${prompt}</user_input>`)
  await expect(prepareTurnInput(config, { prompt, userFiles }, new AbortController().signal)).resolves.toMatchObject({
    userMessage,
    userFiles: ['app/main.ts', 'elsewhere.txt', 'notes.txt'].map((path) => join(workspaceRoot, path)),
  })
  // An abort costs the mentioned files, not the message.
  await expect(prepareTurnInput(config, { prompt }, AbortSignal.abort())).resolves.toMatchObject({ userMessage })
})

test('an attached file is text of a readable size', async () => {
  // `a.log` is one byte over the limit, and the NUL in `a.bin` marks it as binary.
  const folder = await createFolder({ 'a.txt': 'text', 'a.bin': 'a\0b', 'a.log': 'x'.repeat(1024 * 1024 + 1) })
  await expect(loadUserFileContent(join(folder, 'a.txt'))).resolves.toBe('text')
  await expect(loadUserFileContent(folder)).rejects.toThrow('Path is not a file')
  await expect(loadUserFileContent(join(folder, 'a.bin'))).rejects.toThrow('Cannot read binary file into context.')
  await expect(loadUserFileContent(join(folder, 'a.log'))).rejects.toThrow('File is too large to read into context.')
})

async function createFolder(files: Record<string, string>): Promise<string> {
  const folder = useFolder()
  for (const [path, text] of Object.entries(files)) {
    // For `notes.txt` the parent is the folder itself, which `recursive` accepts as already there.
    await mkdir(join(folder, path, '..'), { recursive: true })
    await writeFile(join(folder, path), text)
  }
  return folder
}

import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { buildWorkspaceMetadataWithInfo, InMemoryWorkspaceManager } from './index.ts'

test('An agent learns of the repository that it works in, whatever is missing there', async () => {
  const folder = useFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder }).toString().trim()
  const base = { rootPath: folder, hint: basename(folder) }
  expect(await buildWorkspaceMetadataWithInfo(folder)).toMatchObject({ workspaceInfo: base, vcsType: 'none' })

  git('init', '--quiet', '--initial-branch=main')
  git('remote', 'add', 'origin', 'https://git.example/a.git')
  git('remote', 'set-url', '--push', 'origin', 'https://git.example/push.git')
  git('remote', 'add', 'upstream', 'https://ana:secret@git.example/b.git')
  const found = {
    ...base,
    associatedRemoteUrls: ['origin: https://git.example/a.git', 'upstream: https://git.example/b.git'],
    latestGitBranchName: 'main',
  }
  const young = await buildWorkspaceMetadataWithInfo(`${folder}/`)
  expect(young).toMatchObject({ workspaceInfo: found, vcsType: 'git', initError: { errorType: 'GitError' } })

  git('-c', 'user.name=A', '-c', 'user.email=a@b.example', 'commit', '--quiet', '--allow-empty', '--message=First')
  const { workspaceInfo, workspaceMetadata, initError } = await buildWorkspaceMetadataWithInfo(folder)
  expect(workspaceInfo).toEqual({ ...found, latestGitCommitHash: git('rev-parse', 'HEAD') })
  expect(initError).toBeUndefined()
  expect(workspaceMetadata).toContain('"latestGitBranchName": "main"')
})

test('One workspace is the current one until another is chosen', async () => {
  const folder = useFolder()
  const [one, two, three] = ['one', 'two', 'three'].map((name) => join(folder, name)) as [string, string, string]
  for (const path of [one, two, three]) mkdirSync(path)
  const manager = new InMemoryWorkspaceManager()
  const heard: string[] = []
  const stop = manager.subscribe(({ type, workspace }) => void heard.push(`${type} ${workspace.hint}`))

  await manager.addWorkspacePath(one)
  await manager.addWorkspacePath(two)
  expect(manager.getCurrentWorkspace()?.rootPath).toBe(one)
  await manager.switchWorkspace(`${two}/`)
  await manager.switchWorkspace(three)
  stop()
  await manager.switchWorkspace(one)
  expect(heard).toEqual([
    'workspace_added one',
    'workspace_added two',
    'workspace_switched two',
    'workspace_added three',
    'workspace_switched three',
  ])
  expect(manager.listWorkspaces().map(({ hint }) => hint)).toEqual(['one', 'two', 'three'])
  expect(new InMemoryWorkspaceManager(manager.getManifest()).getCurrentWorkspace()?.hint).toBe('one')
  expect(() => new InMemoryWorkspaceManager({ workspaces: { a: {} as never } })).toThrow('rootPath')
})

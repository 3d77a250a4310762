import { expect, test } from 'vitest'
import { buildTarvoSystemPrompt, buildWorkspaceMetadata, processWorkspaceInfo } from './index.ts'

const options = {
  platform: 'linux',
  workspaceRoot: '/projects/{{IDE_NAME}}',
  rules: 'Costs $& and $1',
  metadata: '{"a": 1}',
}

test('the template is filled with literal text', () => {
  const prompt = buildTarvoSystemPrompt({ ...options, providerId: 'tarvo' })

  expect(prompt).toContain('Working directory: /projects/{{IDE_NAME}}\n')
  expect(prompt).toContain('You run in: Terminal Shell\n')
  expect(prompt).toMatch(/\n# Workspace Configuration\n\{"a": 1\}\n\nCosts \$& and \$1$/)
  expect(buildTarvoSystemPrompt({ ...options, mode: 'yolo' })).toContain('Tools run without approval')
})

test('other providers learn nothing of the workspace', () => {
  expect(buildTarvoSystemPrompt({ ...options, providerId: 'other' })).not.toContain('Workspace Configuration')
  expect(buildTarvoSystemPrompt({ ...options, overridePrompt: ' Be brief. ' })).toBe('Be brief.')
})

test('a prompt of its own gets the workspace once', () => {
  const own = { ...options, providerId: 'tarvo', overridePrompt: ' Be brief. ' }
  const prompt = buildTarvoSystemPrompt(own)

  expect(prompt).toBe('Be brief.\n\n\n# Workspace Configuration\n{"a": 1}')
  expect(buildTarvoSystemPrompt({ ...own, overridePrompt: prompt })).toBe(prompt)
  expect(buildTarvoSystemPrompt({ ...own, metadata: ' ' })).toBe('Be brief.')
})

test.each([
  ['C:\\work\\shop', undefined, 'shop'],
  ['/', undefined, '/'],
  ['/projects/shop', 'Web shop', 'Web shop'],
])('the workspace %s named %s is described as %s', (rootPath, name, hint) => {
  const [, , ...json] = buildWorkspaceMetadata(rootPath, name).split('\n')
  expect(JSON.parse(json.join('\n'))).toEqual({ workspaces: { [rootPath]: { hint } } })
})

test('the model sees where a repository comes from, but nobody’s credentials', () => {
  const text = processWorkspaceInfo({
    rootPath: '/a',
    associatedRemoteUrls: [
      'origin: https://bob:ghp_abc@git.example/a.git',
      'backup: https://ghp_abc@git.example/a.git',
      'ssh: ssh://git@git.example/a.git',
      'own: bob@git.example:a.git',
    ],
  })
  expect(JSON.parse(text)).toEqual({
    workspaces: {
      '/a': {
        associatedRemoteUrls: [
          'origin: https://git.example/a.git',
          'backup: https://git.example/a.git',
          'ssh: ssh://git@git.example/a.git',
          'own: git.example:a.git',
        ],
      },
    },
  })
})

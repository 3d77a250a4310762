/*
 * Checks that prompts for different folders, branches and models agree in everything before the
 * environment, and that the environment lists its facts in a fixed order.
 */
import { expect, test } from 'vitest'
import { buildSystemPrompt } from './systemPrompt.ts'

test('sessions differ only in the environment at the end, so providers keep the rest in their cache', () => {
  const one = buildSystemPrompt({ os: 'linux', cwd: '/a', gitBranch: 'main', model: 'large (anthropic)' })
  const other = buildSystemPrompt({ os: 'linux', cwd: '/b', model: 'small (ollama)' })
  // The split drops the heading itself, so `environment` starts at its first bullet. Were the
  // heading gone, `common` would be the whole prompt, folder included, and the prefix check would
  // fail.
  const [common = '', environment] = one.split('\n\nEnvironment:\n')
  expect(other.startsWith(common)).toBe(true)
  expect(environment).toBe('- OS: linux\n- Working directory: /a\n- Git branch: main\n- Model: large (anthropic)')
  for (const section of [
    'You are loomdesk',
    'native desktop application',
    'Action-oriented & autonomous execution',
    'Commands & background tasks',
    'only source of truth about which model you are',
  ]) {
    expect(common).toContain(section)
  }
  const inCopy = buildSystemPrompt({ os: 'linux', cwd: '/copy', originals: ['/a', '/b'], model: 'small (ollama)' })
  expect(inCopy.startsWith(common)).toBe(true)
  expect(inCopy).toContain('- Working directory: /copy\n- That is a copy of /a, itself a copy of /b. It lacks')
  // The word boundaries let "provider" pass, though it contains the same three letters.
  expect(one).not.toMatch(/vs code|visual studio code|\bIDE\b/i)
})

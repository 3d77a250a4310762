/*
 * Checks how a profile's permissions narrow the scope of a chat, by asking for read access to
 * paths inside and outside the project.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { decidePathAccess, type PathScope } from '../access/index.ts'
import { narrowToProfile } from './profileScope.ts'

test('what a profile forbids is closed, whatever the project allows, and so is all outside when it cannot be read', () => {
  const project = useFolder()
  const elsewhere = useFolder()
  const allow = { kind: 'Todo', action: 'allow', origin: 'project', locked: true } as const
  const chat: PathScope = {
    readRoots: [{ path: project, origin: 'project' }],
    writeRoots: [{ path: project, origin: 'project' }],
    rules: [project, elsewhere].map((folder) => ({ ...allow, pattern: `${folder}/**` })),
  }
  // The profile lists no folders of its own, so only its rules can change the outcome.
  const decide = (rules: string[], path: string) => {
    const scope = narrowToProfile(chat, { rules, read: [], write: [] }, project)
    return decidePathAccess(path, 'read', scope).action
  }
  const [secret, source, other] = [join(project, 'secret'), join(project, 'src'), join(elsewhere, 'a')]
  const rules = [`denegar Leer(${secret}/**)`, `permitir Leer(/etc/**)`]
  // The profile's permission for `/etc` opens nothing: the chat never allowed it, so it still
  // asks.
  expect([secret, source, other, '/etc/hosts'].map((path) => decide(rules, path))).toEqual([
    'deny',
    'allow',
    'allow',
    'ask',
  ])
  // One unreadable rule denies all outside the project, even the folder that a locked project rule
  // allows.
  expect([source, other, '/etc/hosts'].map((path) => decide(['denegar Lee(x)'], path))).toEqual([
    'allow',
    'deny',
    'deny',
  ])
})

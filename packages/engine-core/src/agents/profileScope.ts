import { resolve } from 'node:path'
import { narrowScopeForProfile, parsePathRules, type PathRule, type PathScope } from '../access/index.ts'
import type { ConfiguredAgentConfig } from './agentConfigFile.ts'

/** Leaves an agent what its profile does, of all that is open to its chat. What the profile forbids, nobody allows. */
export function narrowToProfile(
  scope: PathScope,
  { rules: texts, read, write }: NonNullable<ConfiguredAgentConfig['permissions']>,
  workspaceRoot: string,
): PathScope {
  const { rules, errors } = parsePathRules(texts, 'profile')
  const inWorkspace = (paths: readonly string[]) => paths.map((path) => resolve(workspaceRoot, path))
  const narrowed = narrowScopeForProfile(scope, rules, { read: inWorkspace(read), write: inWorkspace(write) }).scope
  // Nobody knows what the person wanted to forbid with a rule that cannot be read.
  const outside: PathRule = {
    kind: 'Todo',
    pattern: '/**',
    except: [workspaceRoot],
    action: 'deny',
    origin: 'profile',
  }
  return { ...narrowed, rules: [...narrowed.rules, ...(errors.length > 0 ? [outside] : [])].map(lock) }
}

function lock(rule: PathRule): PathRule {
  return rule.origin === 'profile' ? { ...rule, locked: true } : rule
}

import type { PathScope } from './pathScope.ts'

/**
 * The scopes that a person picks by name: "estricto" stays in the project, "confiado" also reads everywhere, and
 * "normal", like any other name, asks outside the project.
 */
export function quickScope(name: string, projectRoot: string): PathScope {
  return {
    readRoots: [{ path: projectRoot, origin: 'project' }],
    writeRoots: [{ path: projectRoot, origin: 'project' }],
    rules: name === 'confiado' ? [{ kind: 'read', pattern: '/**', action: 'allow', origin: 'user' }] : [],
    outsideRootsAction: name === 'estricto' ? 'deny' : 'ask',
  }
}

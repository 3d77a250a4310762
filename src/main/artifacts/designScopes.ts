import { resolve } from 'node:path'
import type { DesignItem, DesignScopeKind } from '@loomdesk/ipc/areas/artifacts'
import { failure } from './artifactError.ts'
import type { DesignManifest } from './manifests.ts'

/** The place of whoever asks for designs. */
export interface DesignContext {
  sessionId: string | null
  projectId: string | null
  folderPath: string | null
}

type StoredScope = DesignManifest['ambito']

const kinds = {
  global: { tipo: 'global' },
  folder: { tipo: 'carpeta', id: 'folderPath', lacking: 'aquí no hay ninguna carpeta' },
  project: { tipo: 'proyecto', id: 'projectId', lacking: 'aquí no hay ningún proyecto' },
  session: { tipo: 'sesion', id: 'sessionId', lacking: 'aquí no hay ninguna sesión' },
} as const satisfies Record<DesignScopeKind, { tipo: StoredScope['tipo']; id?: keyof DesignContext; lacking?: string }>
const allKinds = Object.keys(kinds) as DesignScopeKind[]

export const NOWHERE: DesignContext = { sessionId: null, projectId: null, folderPath: null }

/** The kinds of place from the nearest to the widest. */
export const PRECEDENCE: readonly DesignScopeKind[] = ['session', 'project', 'folder', 'global']

/** The kinds of place that somebody there can choose, in the order of interfaces. */
export function designScopesForContext(context: DesignContext): DesignScopeKind[] {
  return allKinds.filter((kind) => kind === 'global' || context[kinds[kind].id] !== null)
}

export function describeScope(scope: StoredScope): DesignItem['scope'] {
  const { folderPath, projectId, sessionId } = scope
  return {
    kind: kindOf(scope),
    ...(folderPath !== undefined && { folderPath }),
    ...(projectId !== undefined && { projectId }),
    ...(sessionId !== undefined && { sessionId }),
  }
}

/** What a design knows of places, as the place of somebody. */
export function contextOf({ folderPath, projectId, sessionId }: DesignItem['scope']): DesignContext {
  return { folderPath: folderPath ?? null, projectId: projectId ?? null, sessionId: sessionId ?? null }
}

/** Names the place of a design. Of two designs with the same key, only one can be the default. */
export function scopeKey({ kind, ...ids }: DesignItem['scope']): string {
  return kind === 'global' ? kind : `${kinds[kind].tipo}:${canonical(kinds[kind].id, ids[kinds[kind].id]!)}`
}

export function appliesTo({ kind, ...ids }: DesignItem['scope'], context: DesignContext): boolean {
  if (kind === 'global') return true
  const { id } = kinds[kind]
  const [own, theirs] = [ids[id], context[id]]
  return own !== undefined && theirs !== null && canonical(id, own) === canonical(id, theirs)
}

/**
 * The scope of a design that somebody makes or moves there. It remembers the ids of other places, so that it can go there
 * later, and `before` is what it knew.
 */
export function scopeFrom(kind: DesignScopeKind, context: DesignContext, before?: StoredScope): StoredScope {
  if (kind !== 'global' && context[kinds[kind].id] === null) {
    const message = `No se puede usar el ámbito ${kind}: ${kinds[kind].lacking}`
    throw failure('invalid_operation', message, [`noScope.${kind}`])
  }
  const folderPath = context.folderPath ?? before?.folderPath
  const projectId = context.projectId ?? before?.projectId
  const sessionId = context.sessionId ?? before?.sessionId
  return {
    tipo: kinds[kind].tipo,
    ...(folderPath !== undefined && { folderPath: resolve(folderPath) }),
    ...(projectId !== undefined && { projectId }),
    ...(sessionId !== undefined && { sessionId }),
  }
}

function kindOf({ tipo }: StoredScope): DesignScopeKind {
  return allKinds.find((kind) => kinds[kind].tipo === tipo)!
}

function canonical(id: keyof DesignContext, value: string): string {
  return id === 'folderPath' ? resolve(value) : value
}

/*
 * Builds an idle chat record for tests, which pass only the fields they care about.
 */
import type { SessionRecord } from './sessionRecord.ts'

/** A new chat for tests. Its title is its id. */
export function newRecord(id: string, fields: Partial<SessionRecord> = {}): SessionRecord {
  // `fields` comes last and wins over the defaults. An `id` given there leaves `title` and the
  // root's `owner` at the argument.
  return {
    id,
    title: id,
    titleIsDefault: true,
    kind: 'session',
    role: 'chat',
    projectPath: '/project',
    environmentId: 'local',
    workspaceRoot: '/project',
    workspaceRoots: [{ rootId: 'root', path: '/project', owner: id }],
    workspaceIsolation: 'shared',
    mode: 'ask',
    providerId: 'provider',
    modelId: 'model',
    spentUsd: 0,
    state: 'idle',
    pendingApproval: false,
    archived: false,
    updatedAt: 1_000,
    ...fields,
  }
}

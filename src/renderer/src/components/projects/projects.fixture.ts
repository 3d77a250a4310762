/*
 * Builds complete projects and plans for tests from an id, which also serves as the title. Given
 * fields are spread last and win, but not deeply: passing `document` replaces all of it, including
 * the empty idea.
 */
import type { Project, ProjectPlan } from '@loomdesk/ipc/areas/project'

export function projectOf(id: string, fields: Partial<Project> = {}): Project {
  return {
    id,
    organizationId: 'org',
    title: id,
    phase: 'idea',
    flags: [],
    version: 1,
    analysisClosedAt: null,
    analysisClosedBy: null,
    createdAt: '2027-01-01T10:00:00.000Z',
    updatedAt: '2027-01-01T10:00:00.000Z',
    repoPath: '/work',
    document: { idea: { text: '', writtenAt: '2027-01-01T10:00:00.000Z' }, analysis: {} },
    ...fields,
  }
}

export function planOf(id: string, fields: Partial<ProjectPlan> = {}): ProjectPlan {
  return {
    id,
    title: id,
    description: '',
    phase: 'refinar',
    flags: [],
    orderHint: 0,
    createdAt: '2027-01-01T10:00:00.000Z',
    updatedAt: '2027-01-01T10:00:00.000Z',
    ...fields,
  }
}

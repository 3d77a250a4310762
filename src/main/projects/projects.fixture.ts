/*
 * Makes complete projects and plans from an id, all with the same fixed time, so that a test names
 * only the fields it cares about.
 */
import type { Project, ProjectPlan } from '@loomdesk/ipc/areas/project'

const TIME = '2026-08-15T10:00:00.000Z'

/**
 * Fields in `more` replace the defaults whole: a given document also drops the default idea.
 */
export function newProject(id: string, more: Partial<Project> = {}): Project {
  return {
    id,
    organizationId: 'org1',
    title: `Project ${id}`,
    phase: 'idea',
    flags: [],
    version: 1,
    analysisClosedAt: null,
    analysisClosedBy: null,
    createdAt: TIME,
    updatedAt: TIME,
    document: { idea: { text: 'An idea', writtenAt: TIME }, analysis: {} },
    ...more,
  }
}

export function newPlan(id: string, more: Partial<ProjectPlan> = {}): ProjectPlan {
  return {
    id,
    title: `Plan ${id}`,
    description: '',
    phase: 'refinar',
    flags: [],
    orderHint: 0,
    createdAt: TIME,
    updatedAt: TIME,
    ...more,
  }
}

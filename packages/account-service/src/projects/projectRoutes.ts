/*
 * Answers the HTTP routes for projects, their contributions and their attachment records out of
 * SQLite. A request passes through read or change, which are given the input schema and, for
 * changes, a permission name. Its handler then runs the SQL and, except for a deletion, answers
 * with rows read from the database. Later changes to a project go through readProject and save, so
 * the version counts up with each of them and an update that names an older version is refused.
 */
import { randomUUID } from 'node:crypto'
import { toFields } from '@loomdesk/engine-shared/db'
import {
  type Project,
  ProjectAttachmentSchema,
  projectChannels as channels,
  ProjectContributionSchema,
  ProjectSchema,
  ProjectSummarySchema,
} from '@loomdesk/ipc/areas/project'
import {
  AttachmentRemovalRequest,
  AttachmentRequest,
  ContributionRequest,
  ProjectRequest,
} from '@loomdesk/ipc/areas/projectRequests'
import { HttpRefusal, type Routes } from '../routing.ts'
import { type MemberRoutes, nameOf } from './memberRoutes.ts'

/**
 * Leaves out the document, so that a list does not load one for each project. readProject adds
 * that column itself.
 */
const SUMMARY_COLUMNS = `id, organization_id, title, phase, flags, version, analysis_closed_at, analysis_closed_by, repo_path,
  budget_usd, created_at, updated_at`

/** Projects, with what people add to their documents and the records of their files. */
export function projectRoutes({ db, now, read, change }: MemberRoutes): Routes {
  // Needs an existing project, since the assertions on the row check nothing at run time. Flags
  // and document are JSON text and have to be parsed before the schema sees them.
  function readProject(projectId: string): Project {
    const row = db.prepare(`SELECT ${SUMMARY_COLUMNS}, document FROM projects WHERE id = ?`).get(projectId)
    return ProjectSchema.parse({
      ...toFields(row!),
      flags: JSON.parse(String(row!.flags)),
      document: JSON.parse(String(row!.document)),
    })
  }

  // Takes a whole project as readProject gave it, with the changes laid over it, because each
  // listed column is written again. A project read at version 4 is stored as 5. The statement does
  // not compare versions, so a caller that must notice a conflict does so beforehand.
  function save(project: Project): { project: Project } {
    const { id, title, phase, flags, document, version, budgetUsd, analysisClosedAt, analysisClosedBy } = project
    db.prepare(
      `UPDATE projects SET title = ?, phase = ?, flags = ?, document = ?, budget_usd = ?, analysis_closed_at = ?,
       analysis_closed_by = ?, version = ?, updated_at = ? WHERE id = ?`,
    ).run(
      title,
      phase,
      JSON.stringify(flags),
      JSON.stringify(document),
      budgetUsd ?? null,
      analysisClosedAt,
      analysisClosedBy,
      version + 1,
      now(),
      id,
    )
    return { project: readProject(id) }
  }

  // The ids are random, so rowid is what gives the order in which the rows were inserted.
  const listContributions = (projectId: string) => ({
    contributions: db
      .prepare('SELECT * FROM contributions WHERE project_id = ? ORDER BY rowid')
      .all(projectId)
      .map((row) => ProjectContributionSchema.parse(toFields(row))),
  })

  const listAttachments = (projectId: string) => ({
    attachments: db
      .prepare('SELECT * FROM attachments WHERE project_id = ? ORDER BY rowid')
      .all(projectId)
      .map((row) => ProjectAttachmentSchema.parse(toFields(row))),
  })

  return {
    'GET /project/list': read(channels['project:list'].input, ({ organizationId }) => ({
      projects: db
        .prepare(`SELECT ${SUMMARY_COLUMNS} FROM projects WHERE organization_id = ? ORDER BY rowid`)
        .all(organizationId)
        .map((row) => ProjectSummarySchema.parse({ ...toFields(row), flags: JSON.parse(String(row.flags)) })),
    })),

    'GET /project/get': read(ProjectRequest, ({ projectId }) => ({ project: readProject(projectId) })),

    'POST /project': change('project:refine', channels['project:create'].input, (input) => {
      const { organizationId, title, idea, repoPath } = input
      const [id, time] = [randomUUID(), now()]
      const document = { idea: { text: idea, writtenAt: time }, analysis: {} } satisfies Project['document']
      // Phase, flags and version come from the column defaults, 'idea', an empty list and 1, which
      // is why the project is read back for the answer.
      db.prepare(
        `INSERT INTO projects (id, organization_id, title, document, repo_path, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      ).run(id, organizationId, title, JSON.stringify(document), repoPath, time, time)
      return { project: readProject(id) }
    }),

    'POST /project/update': change('project:refine', channels['project:update'].input, (input) => {
      const { projectId, version, ...changes } = input
      const project = readProject(projectId)
      // If two members have read version 4, the first save makes it 5, and the second, still
      // naming 4, gets a 409 in place of overwriting the first.
      if (project.version !== version) throw new HttpRefusal(409, 'VERSION_CONFLICT')
      return save({ ...project, ...changes })
    }),

    'POST /project/close': change('project:refine', channels['project:close'].input, (input, account) => {
      const { projectId, picked } = input
      const time = now()
      // Ids of another project match nothing, and a contribution that was picked up before keeps
      // its first time.
      const pickUp = db.prepare(
        'UPDATE contributions SET picked_up = ? WHERE id = ? AND project_id = ? AND picked_up IS NULL',
      )
      // Runs before the check for a closed analysis, so the picks are recorded even when another
      // member closed it first.
      for (const id of picked) pickUp.run(time, id, projectId)
      const project = readProject(projectId)
      // Another member may have closed the analysis already.
      if (project.analysisClosedAt !== null) return { project }
      // A project that is already further than the analysis keeps its phase.
      const phase = project.phase === 'idea' || project.phase === 'analysis' ? 'plan' : project.phase
      return save({ ...project, phase, analysisClosedAt: time, analysisClosedBy: account.id })
    }),

    'POST /project/reopen': change('project:refine', ProjectRequest, ({ projectId }) => {
      const project = readProject(projectId)
      if (project.analysisClosedAt === null) return { project }
      // The phase before closing is not stored: a project closed in 'idea' moved to 'plan' and
      // comes back as 'analysis'.
      const phase = project.phase === 'plan' ? 'analysis' : project.phase
      return save({ ...project, phase, analysisClosedAt: null, analysisClosedBy: null })
    }),

    'POST /project/delete': change('project:archive', ProjectRequest, ({ projectId }) => {
      // What belongs to the project goes with it through the cascades in the schema, which SQLite
      // follows only while foreign keys are on for the connection.
      db.prepare('DELETE FROM projects WHERE id = ?').run(projectId)
    }),

    'GET /project/contributions': read(ProjectRequest, ({ projectId }) => listContributions(projectId)),

    'POST /project/contribute': change('project:refine', ContributionRequest, (input, account) => {
      const { projectId, blockId, text, authorKind, model } = input
      // Selecting from projects takes the document version in the same statement that inserts the
      // row. With an unknown project the SELECT is empty and nothing is inserted.
      db.prepare(
        `INSERT INTO contributions (id, project_id, block_id, author_name, author_kind, model, document_version, text,
         created_at) SELECT ?, id, ?, ?, ?, ?, version, ?, ? FROM projects WHERE id = ?`,
      ).run(randomUUID(), blockId ?? null, nameOf(account), authorKind, model ?? null, text, now(), projectId)
      return listContributions(projectId)
    }),

    'GET /project/attachments': read(ProjectRequest, ({ projectId }) => listAttachments(projectId)),

    'POST /project/attachment': change('project:refine', AttachmentRequest, (input, account) => {
      const { projectId, name, sizeBytes, contentType, storageKey } = input
      db.prepare(
        `INSERT INTO attachments (id, project_id, name, size_bytes, content_type, storage_key, uploaded_by, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(randomUUID(), projectId, name, sizeBytes, contentType, storageKey, nameOf(account), now())
      return listAttachments(projectId)
    }),

    'POST /project/attachment/remove': change('project:refine', AttachmentRemovalRequest, (input) => {
      const { projectId, attachmentId } = input
      // Both ids have to match, so an attachment cannot be removed by way of another project. Only
      // the record goes.
      db.prepare('DELETE FROM attachments WHERE id = ? AND project_id = ?').run(attachmentId, projectId)
      return listAttachments(projectId)
    }),
  }
}

/*
 * Builds the tools through which an agent reads and changes shared projects, bound to one
 * conversation by its session id. Reads of a project or its plans go through the mirror, which can
 * answer from a copy, while changes go to the service and their promises are handed to the mirror.
 * A tool that updates a project first reads it from the service, because the update must name the
 * version that it builds on. The helper at the end turns refused answers into thrown errors.
 */
import { randomUUID } from 'node:crypto'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { ANALYSIS_SECTIONS } from '@loomdesk/ipc/constants/project'
import { PlanPhaseSchema, ProjectPhaseSchema, ProjectPlanSchema, type ProjectResult } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { PlanSessions } from './planSessions.ts'
import type { ProjectLists } from './projectLists.ts'
import type { ProjectMirror } from './projectMirror.ts'
import type { ProjectService } from './projectService.ts'

export interface ProjectToolNeeds extends Pick<ServiceBase, 'now'> {
  service: ProjectService
  lists: ProjectLists
  mirror: ProjectMirror
  planSessions: PlanSessions
  /**
   * Only the store is needed: the conversation's record gives the default project and the default
   * folder.
   */
  sessions: Pick<SessionManager, 'store'>
  /** The organization that the person works in. */
  resolveOrganizationId(): string | undefined
}

/**
 * Trims before it measures, so a string of spaces is refused like an empty one.
 */
const text = z.string().trim().min(1)
/** Some models write "" for whatever they leave out. */
const optionalText = z
  .string()
  .trim()
  .optional()
  .transform((value) => value || undefined)
/**
 * Accepts a phase, "" or nothing, and turns the last two into undefined. Any other word is still
 * refused, so a misspelt phase doesn't pass as left out.
 */
const optionalPhase = <Phase extends z.ZodEnum>(phase: Phase) =>
  phase
    .or(z.literal(''))
    .optional()
    .transform((value) => value || undefined)
/**
 * A blank id arrives as undefined, which is what lets resolveProjectId fall back to the
 * conversation's project.
 */
const OwnProjectInput = z.object({ projectId: optionalText.describe("Without it, the conversation's own project.") })

const reading: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [], parallel: true }
/**
 * Leaves out `parallel`: two updates at once could read the same project version, and the later
 * one would then be refused as a conflict.
 */
const writing: ToolDeclaration = { owner: 'application', effects: ['write'], targets: () => [] }

/** The tools with which an agent works with the projects that its person shares with others. */
export function createProjectTools(needs: ProjectToolNeeds, sessionId: string): SessionToolFamily {
  const { service, lists, mirror, planSessions, sessions, resolveOrganizationId, now } = needs
  const getSession = () => sessions.store.requireRecord(sessionId)

  /** The conversation may have joined a project since it got its tools. */
  function resolveProjectId(given?: string): string {
    // A given id wins over the conversation's own. Only undefined falls through here, so blank ids
    // must have been turned into undefined by the input schema.
    const id = given ?? getSession().projectId
    if (id !== undefined) return id
    throw new Error('Project ID is required (pass projectId in input or use a session linked to a project).')
  }

  return {
    identity: 'projects',
    category: 'collaboration',
    tools: [
      createTool({
        name: 'project_analysis_read',
        description: 'Read the idea of a project and its analysis, which its people and agents share.',
        inputSchema: OwnProjectInput,
        declaration: reading,
        async execute({ projectId }) {
          const id = resolveProjectId(projectId)
          const { project } = expect(await mirror.readProject(id), 'No se pudo leer el proyecto')
          const { version, document, analysisClosedAt } = project
          // The document is spread, so the idea and the analysis stand beside the version instead
          // of one level down.
          return { projectId: id, version, ...document, analysisClosedAt }
        },
      }),
      createTool({
        name: 'project_analysis_write',
        description: "Write one section of a project's analysis. Read the analysis first: the section is replaced.",
        inputSchema: OwnProjectInput.extend({
          section: z.enum(ANALYSIS_SECTIONS),
          blocks: z
            .array(z.object({ id: optionalText, text: text.describe('Markdown.') }))
            .describe('The whole section. A block that stays keeps its id, because people comment on it.'),
        }),
        declaration: writing,
        maxRetries: 0,
        async execute({ projectId, section, blocks }) {
          const id = resolveProjectId(projectId)
          // Asks the service and not the mirror, since a copy may carry an older version, and an
          // update that names an older version is refused.
          const { project } = expect(await service.get(id), 'No se pudo leer el proyecto')
          const { version, document } = project
          // A block that comes with an id keeps it, and a new one gets its id here. The answer
          // returns the blocks with their ids, so that the agent can send them back when it next
          // replaces the section.
          const written = blocks.map((block) => ({ id: block.id ?? randomUUID(), text: block.text }))
          // Replaces the named section only. The idea and the other sections go back just as they
          // were read, and the version sent along guards against a change made in between.
          const analysis = { ...document.analysis, [section]: written }
          // The update has already been asked for when the mirror gets its promise. The result is
          // awaited on the next line, where a refusal becomes an error.
          const change = mirror.follow(service.update({ projectId: id, version, document: { ...document, analysis } }))
          const updated = expect(await change, 'No se pudo escribir el análisis').project
          return { projectId: id, version: updated.version, section, blocks: written }
        },
      }),
      createTool({
        name: 'plan_list',
        description: 'List the plans of a project, with who works on each of them.',
        inputSchema: OwnProjectInput,
        declaration: reading,
        async execute({ projectId }) {
          const id = resolveProjectId(projectId)
          return expect(await mirror.readPlans(id), 'No se pudieron leer los planes').plans
        },
      }),
      createTool({
        name: 'plan_create',
        description:
          'Add a plan to a project. People start it, and then an agent of its own works on it. For the plan of this conversation, use plan_update.',
        inputSchema: OwnProjectInput.extend({ title: text, description: z.string().optional() }),
        declaration: writing,
        maxRetries: 0,
        async execute({ projectId, ...plan }) {
          const id = resolveProjectId(projectId)
          // The resolved id comes after the spread, so the plan always carries the project that
          // was settled above, whether it was given or taken from the conversation.
          const change = mirror.followPlans(id, service.createPlanRecord({ ...plan, projectId: id }))
          const { plan: created } = expect(await change, 'No se pudo crear el plan')
          return { planId: created.id, title: created.title }
        },
      }),
      createTool({
        name: 'project_plan_update',
        description: 'Change the title, the description, the phase or the flags of a plan in a project.',
        inputSchema: OwnProjectInput.extend({
          planId: text,
          title: optionalText,
          description: z.string().optional(),
          phase: optionalPhase(PlanPhaseSchema),
          flags: ProjectPlanSchema.shape.flags.optional().describe('"pausado" stops the work on the plan.'),
        }),
        declaration: writing,
        maxRetries: 0,
        async execute({ projectId, planId, ...changes }) {
          // A blank title or phase is undefined by now, so { planId, title: '' } is refused before
          // the service is asked. An empty description isn't turned into undefined and does count
          // as a change. With nothing but ids in the input, the list is empty and `every` is true
          // as well.
          if (Object.values(changes).every((value) => value === undefined)) {
            throw localizedError('project_plan_update requiere al menos un cambio.', 'project.noChange')
          }
          const id = resolveProjectId(projectId)
          const change = mirror.followPlans(id, service.updatePlan({ ...changes, projectId: id, planId }))
          // A refused change throws here, so no work is stopped for it. The check below looks at
          // the flags of the answered plan, not at those of the input: a new title for a plan that
          // is already paused therefore calls stop again.
          const { plan } = expect(await change, 'No se pudo cambiar el plan')
          // This may be the agent that works on it, so nobody can wait for its end here.
          if (plan.flags.includes('pausado')) void planSessions.stop(planId)
          return plan
        },
      }),
      createTool({
        name: 'project_create',
        description: 'Create a project, which all members of the organization see.',
        inputSchema: z.object({
          title: text,
          idea: text.describe('What the project is about, in Markdown.'),
          organizationId: optionalText.describe('Without it, the one that the user works in.'),
          repoPath: optionalText.describe("Without it, the conversation's folder."),
        }),
        declaration: writing,
        maxRetries: 0,
        // The defaults are worked out at each call and apply to undefined only, which is what the
        // schema makes of a blank value. The folder therefore follows the conversation's record as
        // it stands now.
        async execute({ title, idea, organizationId = resolveOrganizationId(), repoPath = getSession().projectPath }) {
          if (organizationId === undefined) throw new Error('Failed to create project: no_organization')
          const change = mirror.follow(service.create({ title, idea, organizationId, repoPath }))
          const { project } = expect(await change, 'Failed to create project')
          return { ok: true, projectId: project.id, title: project.title, repoPath, phase: project.phase }
        },
      }),
      createTool({
        name: 'project_list',
        description: 'List the projects of an organization.',
        inputSchema: z.object({
          organizationId: optionalText,
          query: optionalText.describe('Part of a title, a folder or an idea.'),
        }),
        declaration: reading,
        // Without a query the search is for "", which every title contains, so the whole list
        // comes back.
        async execute({ organizationId = resolveOrganizationId(), query = '' }) {
          if (organizationId === undefined) throw new Error('Failed to list projects: no_organization')
          const listed = expect(await lists.read(organizationId), 'Failed to list projects').projects
          const projects = listed.map((project) => {
            const { id, title, repoPath, phase: stands, createdAt, updatedAt } = project
            // The idea is taken from a copy that the mirror already holds, without asking the
            // service for each document. A project without a copy gets "", so it can be found by
            // its title or folder but not by its idea.
            const idea = mirror.findCopy(id)?.document.idea.text ?? ''
            return { id, title, repoPath, phase: stands, organizationId, idea, createdAt, updatedAt }
          })
          // One match among the three is enough. A missing folder gives undefined, which counts as
          // no match.
          const found = projects.filter(({ title, repoPath, idea }) =>
            [title, repoPath, idea].some((words) => words?.toLowerCase().includes(query.toLowerCase())),
          )
          // The search has used the whole idea, but only its first 150 characters are returned, so
          // the matching words may lie beyond the preview. An empty idea becomes undefined, and
          // JSON then leaves the key out.
          return {
            count: found.length,
            projects: found.map(({ idea, ...project }) => ({
              ...project,
              ideaPreview: idea.slice(0, 150) || undefined,
            })),
          }
        },
      }),
      createTool({
        name: 'project_get',
        description: 'Read a project with its whole document.',
        inputSchema: z.object({ projectId: text }),
        declaration: reading,
        async execute({ projectId }) {
          const answer = await mirror.readProject(projectId)
          if (!answer.ok) throw new Error(`Project not found: ${projectId} (${answer.error})`)
          // `cached` appears only when the answer came from a copy. Otherwise nothing is spread
          // and the key is absent.
          return { ok: true, project: answer.project, ...(answer.cached && { cached: true }) }
        },
      }),
      createTool({
        name: 'project_update',
        description: 'Change the title, the idea or the phase of a project.',
        inputSchema: z.object({
          projectId: text,
          idea: optionalText,
          title: optionalText,
          phase: optionalPhase(ProjectPhaseSchema),
        }),
        declaration: writing,
        maxRetries: 0,
        async execute({ projectId: id, idea, title, phase }) {
          const failure = 'Failed to update project'
          // The version and the document come from the service, so without a connection the tool
          // fails here, before it tries to write.
          const { version, document } = expect(await service.get(id), failure).project
          const writtenAt = new Date(now()).toISOString()
          // Without a new idea no document is sent, so a change of title or phase leaves the time
          // at which the idea was written alone. With one, the analysis is carried over unchanged.
          const changed = idea === undefined ? undefined : { ...document, idea: { text: idea, writtenAt } }
          const change = service.update({ projectId: id, version, title, phase, document: changed })
          const { project } = expect(await mirror.follow(change), failure)
          return { ok: true, project: { id, title: project.title, phase: project.phase, version: project.version } }
        },
      }),
    ],
  }
}

/**
 * Gives back a successful answer with its narrowed type and throws for any other. With the error
 * "offline" the message reads "Failed to update project: offline" and the key is
 * "project.error.offline".
 */
function expect<Success>(answer: ProjectResult<Success>, failure: string): Success {
  if (answer.ok) return answer
  throw localizedError(`${failure}: ${answer.error}`, `project.error.${answer.error}`)
}

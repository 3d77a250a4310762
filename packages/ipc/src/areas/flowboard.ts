import { z } from 'zod'
import { channel, type ChannelArea } from '../contract.ts'
import type { ProjectResult } from './project.ts'
import { SessionTitle } from './session.ts'

const text = z.string()
const id = text.min(1)

const PointSchema = z.object({ x: z.number(), y: z.number() })
export type FlowboardPoint = z.infer<typeof PointSchema>

/**
 * What a box shows. Like the lines, it may name shapes, icons and styles that only a later version has: such a board stays
 * readable, and only what is new on it has to be known.
 */
export const FlowboardNodeDataSchema = z.object({
  label: text.default(''),
  /** See `FLOWBOARD_SHAPES`. */
  shape: text.default('rectangle'),
  /** See `FLOWBOARD_ICON_CATALOG`. */
  icon: text.optional(),
  /** A colour as in CSS, such as "#FEF08A". Absent, it follows the theme. The same goes for the other colours. */
  fill: text.optional(),
  stroke: text.optional(),
  textColor: text.optional(),
})
export type FlowboardNodeData = z.infer<typeof FlowboardNodeDataSchema>

export const FlowboardNodeSchema = z.object({
  id,
  /** Of its upper left corner. */
  position: PointSchema,
  data: FlowboardNodeDataSchema.prefault({}),
  /** Absent where it has the size of its shape. */
  width: z.number().optional(),
  height: z.number().optional(),
})
export type FlowboardNode = z.infer<typeof FlowboardNodeSchema>

export const FlowboardEdgeSchema = z.object({
  id,
  /** The box where the line begins, and the one where it ends. */
  source: id,
  target: id,
  /** The side of the box, where the person has chosen one. Absent, it follows the places of the boxes. */
  sourceHandle: text.optional(),
  targetHandle: text.optional(),
  /** See `FLOWBOARD_ROUTINGS`. */
  routing: text.default('smoothstep'),
  /** See `FLOWBOARD_MARKERS`. */
  markerStart: text.default('none'),
  markerEnd: text.default('arrowclosed'),
  label: text.optional(),
  stroke: text.optional(),
  strokeWidth: z.number().optional(),
  dashed: z.boolean().optional(),
})
export type FlowboardEdge = z.infer<typeof FlowboardEdgeSchema>

export const FlowboardDiagramSchema = z
  .object({
    /** A later box lies above the earlier ones. */
    nodes: z.array(FlowboardNodeSchema),
    edges: z.array(FlowboardEdgeSchema),
    /** What the person last looked at. */
    viewport: PointSchema.extend({ zoom: z.number() }).optional(),
  })
  .superRefine(({ nodes, edges }, context) => {
    const ids = new Set<string>()
    const refuse = (path: (string | number)[], message: string) => context.addIssue({ code: 'custom', path, message })
    for (const [index, node] of nodes.entries()) {
      if (ids.has(node.id)) refuse(['nodes', index, 'id'], `Two boxes have the id "${node.id}"`)
      ids.add(node.id)
    }
    for (const [index, edge] of edges.entries()) {
      for (const end of ['source', 'target'] as const) {
        if (!ids.has(edge[end])) refuse(['edges', index, end], `There is no box with the id "${edge[end]}"`)
      }
    }
  })
export type FlowboardDiagram = z.infer<typeof FlowboardDiagramSchema>

/** A board of boxes and lines that belongs to a project. */
export interface ProjectFlowboard {
  /** Its conversation has the same. */
  id: string
  projectId: string
  title: string
  diagram: FlowboardDiagram
  /** Grows by one with each change of the diagram, from 0. */
  revision: number
  /** ISO 8601. */
  createdAt: string
  updatedAt: string
}

export type FlowboardSummary = Omit<ProjectFlowboard, 'diagram'>

/** A board whose file cannot be read: it is damaged, or of a later version. */
export interface DamagedFlowboard {
  id: string
  projectId: string
  /** Where its file is kept. */
  copy: string
}

export const FlowboardRevisionSchema = z.object({
  revision: z.int().nonnegative(),
  /** Milliseconds since the epoch. */
  timestamp: z.number(),
  source: z.enum(['user', 'agent']),
  reason: text.optional(),
  diagram: FlowboardDiagramSchema,
})
export type FlowboardRevision = z.infer<typeof FlowboardRevisionSchema>

const ProjectInput = z.strictObject({ projectId: id })
const FlowboardInput = ProjectInput.extend({ flowboardId: id })

const reading = { permission: 'local', remote: '*' } as const
const writing = { permission: 'project:refine', remote: '*' } as const

/** The boards of a project. The one that was changed last stands first. */
export interface FlowboardList {
  flowboards: FlowboardSummary[]
  damaged: DamagedFlowboard[]
}

type OneFlowboard = ProjectResult<{ flowboard: ProjectFlowboard }>

/** A board and its conversation have the same id and title, and go together. */
export const flowboardChannels = {
  'project:flowboardList': channel(reading, ProjectInput).answers<ProjectResult<FlowboardList>>(),
  'project:flowboardGet': channel(reading, FlowboardInput).answers<OneFlowboard>(),
  /** Oldest first: the one with which the board was created, and the latest. */
  'project:flowboardRevisions': channel(reading, FlowboardInput).answers<FlowboardRevision[]>(),
  'project:flowboardCreate': channel(
    { permission: 'project:launch', remote: '*' },
    ProjectInput.extend({
      environmentId: id,
      title: SessionTitle,
      /** What the conversation begins with. */
      request: text.trim().min(1),
    }),
  ).answers<ProjectResult<{ flowboard: ProjectFlowboard } & FlowboardList>>(),
  /** Answers "conflict" when the board has another revision by now. */
  'project:flowboardSave': channel(
    writing,
    FlowboardInput.extend({
      /** Comes back with the event, by which whoever has saved knows their own change. */
      clientMutationId: id,
      baseRevision: z.int().nonnegative(),
      diagram: FlowboardDiagramSchema,
    }),
  ).answers<OneFlowboard>(),
  /** Reads a diagram from a file that a person has chosen. */
  'project:flowboardCheckFile': channel(reading, z.strictObject({ text })).answers<
    { ok: true; diagram: FlowboardDiagram } | { ok: false; detail: string }
  >(),
  'project:flowboardRename': channel(writing, FlowboardInput.extend({ title: SessionTitle })).answers<
    ProjectResult<FlowboardList>
  >(),
  'project:flowboardDelete': channel({ permission: 'project:archive', remote: '*' }, FlowboardInput).answers<
    ProjectResult<FlowboardList>
  >(),
} satisfies ChannelArea<'project'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof flowboardChannels> {}
  interface EventPayloads {
    'flowboard-updated': {
      projectId: string
      flowboardId: string
      /** "metadata" stands for the title. */
      change: 'created' | 'metadata' | 'diagram' | 'deleted'
      /** Of the interface that has saved the diagram. An agent has none. */
      clientMutationId?: string
    }
  }
}

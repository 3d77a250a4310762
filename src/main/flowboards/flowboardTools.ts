/*
 * Builds the family of tools through which an agent lists, reads, draws on, replaces and creates
 * flowboards. The schemas check and tidy the input, AgentBoards does the access, storage and undo
 * work, and the pure functions of diagram.ts compute the changed diagram. Small edits share
 * defineEdit, and undo and redo share defineStep; both turn the outcome into a short text for the
 * agent. Replacing a whole diagram depends on an earlier read by the same caller, which is why
 * those two tools hand the caller on to AgentBoards.
 */
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { type AgentTool, createTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { type FlowboardDiagram, FlowboardEdgeSchema, FlowboardNodeSchema } from '@loomdesk/ipc/areas/flowboard'
import {
  FLOWBOARD_MARKERS,
  FLOWBOARD_ROUTINGS,
  FLOWBOARD_SHAPE_ORDER,
  FLOWBOARD_SHAPES,
} from '@loomdesk/ipc/constants/flowboard'
import { FLOWBOARD_ICON_NAMES, searchFlowboardIcons } from '@loomdesk/ipc/constants/flowboardIcons'
import { z } from 'zod'
import {
  connectNodes,
  createNode,
  deleteEdges,
  deleteNodes,
  findFreePosition,
  updateEdge,
  updateNode,
} from '../../shared/flowboards/diagram.ts'
import type { RefusedFlowboardChange } from '../../shared/flowboards/flowboardPins.ts'
import { type AgentBoards, NO_CHANGE_YET } from './agentBoards.ts'

/**
 * Reads declare that they may run in parallel; the writing declaration below leaves that out.
 * Neither names targets.
 */
const reading: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [], parallel: true }
const writing: ToolDeclaration = { owner: 'application', effects: ['write'], targets: () => [] }

/**
 * Trimming comes before the length check, so a text of blanks alone is refused. The title and
 * summary of a new board use the same rule.
 */
const id = z.string().trim().min(1)
/**
 * An empty list is refused here, so a delete call always names at least one thing.
 */
const ids = z.array(id).min(1)

const ProjectInput = z.object({
  /** The project. Some models write "" for whatever they leave out. */
  projectId: z
    .string()
    .trim()
    .optional()
    .transform((value) => value || undefined)
    .describe("Only for a conversation without a project. Else it is the conversation's own."),
})
/**
 * The common base of the tools that work on one board. The project may be missing, the board may
 * not.
 */
const BoardInput = ProjectInput.extend({ flowboardId: id })

/** A text that "" removes. Models send null for whatever they leave out, so it cannot stand for "none". */
const removable = z
  .string()
  .optional()
  .transform((value) => (value === '' ? null : value))
/**
 * The format is not checked: "red" passes as well as "#FEF08A". After parsing, null means remove
 * and undefined means leave as it is.
 */
const color = removable.describe('Such as "#FEF08A". "" follows the theme.')

/**
 * Shared by creating and updating a box, which spread its shape into their own input. Everything
 * is optional, so an update can carry a single field; a width or height of 0 is refused.
 */
const NodeFields = z.object({
  position: z
    .object({ x: z.number(), y: z.number() })
    .optional()
    .describe('Of the upper left corner. x grows to the right, y downwards.'),
  data: z
    .object({
      label: z.string().optional(),
      shape: z.enum(FLOWBOARD_SHAPE_ORDER).optional(),
      icon: removable.describe('An id from flowboard_search_icons. "" removes it.'),
      fill: color,
      stroke: color,
      textColor: color,
    })
    .optional(),
  width: z.number().positive().optional(),
  height: z.number().positive().optional(),
})

/**
 * The ends of an arrow are not among these fields, so an update changes its looks but not what it
 * connects. The update tool takes the ids out of its input and passes all that remains on as
 * style, so a field added here reaches updateEdge without further work.
 */
const EdgeFields = z.object({
  routing: z.enum(FLOWBOARD_ROUTINGS).optional().describe('"default" is a curve.'),
  markerStart: z.enum(FLOWBOARD_MARKERS).optional(),
  markerEnd: z.enum(FLOWBOARD_MARKERS).optional(),
  label: removable,
  stroke: color,
  strokeWidth: z.number().positive().optional(),
  dashed: z.boolean().optional(),
})

/**
 * Worked out once, when the module loads, from the same constants that define the shapes, so the
 * text given to agents cannot drift from them. An agent weighs these sizes against its label: 10
 * characters need 80 units and 16 on both sides, so 112 in width, and one line needs 20 + 32 = 52
 * in height.
 */
const SIZES = FLOWBOARD_SHAPE_ORDER.map((shape) => {
  const { defaultWidth, defaultHeight } = FLOWBOARD_SHAPES[shape]
  return `${shape} ${defaultWidth}×${defaultHeight}`
}).join(', ')

/** What agents need to know to place boxes, as they do not see the board. */
const LAYOUT = `Without a size, a box has that of its shape: ${SIZES}. A line of text takes 20 units in height and 8 for each character in width, and 16 on each side stay free: give longer labels a larger box. Leave 40 units or more between boxes.`

/**
 * Goes into the description of tools whose answer may carry refusals; withRefusals writes the
 * sentences that this one promises.
 */
const PERSON = 'What the user has changed by hand stays as it is, and the answer names it.'

/** The tools with which an agent draws on the boards of a project. */
export function createFlowboardTools(boards: AgentBoards): SessionToolFamily {
  /** A tool that changes a board as it is in the moment of writing. */
  function defineEdit<Schema extends z.ZodObject & z.ZodType<z.output<typeof BoardInput>>, Result>(
    name: string,
    description: string,
    inputSchema: Schema,
    edit: (diagram: FlowboardDiagram, input: z.output<Schema>) => { diagram: FlowboardDiagram; result: Result },
    describe: (result: Result, input: z.output<Schema>) => string,
  ): AgentTool {
    // Name, schema and texts differ from tool to tool, while declaration, retries and the handling
    // of refusals are the same for all edits. Asking for no retries matters for a write such as
    // adding a box, which would add a second one when repeated.
    return createTool({
      name,
      description: `${description} ${PERSON}`,
      inputSchema,
      declaration: writing,
      maxRetries: 0,
      async execute(input, caller) {
        // The edit is passed as a function and not as a finished diagram, so that it works on the
        // diagram AgentBoards hands it and not on an older copy. If it throws, as for an unknown
        // box, the error reaches the agent and no answer text is made.
        const { result, refused } = await boards.edit(input, caller, (diagram) => edit(diagram, input))
        // The result comes from the edit itself, such as the new box with its id, while the
        // refusals come from AgentBoards, which knows what the user has pinned.
        return withRefusals(describe(result, input), refused)
      },
    })
  }

  function defineStep(name: string, description: string, step: 'undo' | 'redo', done: string): AgentTool {
    return createTool({
      name,
      description,
      inputSchema: BoardInput,
      declaration: writing,
      maxRetries: 0,
      async execute(input, caller) {
        // The answer is undefined when this agent has no step to take. A board changed by somebody
        // else since is a different case: there the call throws.
        const answer = await boards.step(input, caller, step)
        if (answer === undefined) return step === 'undo' ? NO_CHANGE_YET : 'Nothing to redo on this flowboard.'
        // These numbers count the whole board after the step, not what the step changed. Undoing
        // the only box of a board therefore reports 0 boxes and 0 arrows.
        const { nodes, edges } = answer.flowboard.diagram
        return withRefusals(`${done}: ${nodes.length} nodo(s), ${edges.length} conexión(es).`, answer.refused)
      },
    })
  }

  return {
    identity: 'flowboard_tools',
    category: 'workspace',
    permissions: ['workspace.read', 'workspace.write'],
    tools: [
      createTool({
        name: 'flowboard_list',
        description:
          'List the flowboards of the project: boards of boxes and arrows on which the user and agents draw together.',
        inputSchema: ProjectInput,
        declaration: reading,
        async execute(input) {
          // Damaged boards come apart from the sound ones. They are listed too, with the place of
          // their copy, so that they do not seem to have vanished.
          const { flowboards, damaged } = await boards.list(input)
          const lines = [
            ...flowboards.map((board) => `- ${board.id}: "${board.title}" (updated ${board.updatedAt})`),
            ...damaged.map((board) => `- ${board.id}: damaged, kept in ${board.copy}`),
          ]
          // An empty project gets a sentence, as an empty text would tell the agent nothing.
          return lines.length > 0 ? lines.join('\n') : 'This project has no flowboards yet.'
        },
      }),
      createTool({
        name: 'flowboard_read',
        description:
          'Read the boxes (nodes) and arrows (edges) of a flowboard. A large one comes in several parts: read them all before you replace its diagram.',
        inputSchema: BoardInput.extend({ part: z.int().positive().default(1) }),
        declaration: reading,
        // The caller goes along because a reading counts for the agent that made it;
        // flowboard_replace_diagram refuses a caller who has not read the board.
        execute: (input, caller) => boards.read(input, input.part, caller),
      }),
      defineEdit(
        'flowboard_create_node',
        `Add a box to a flowboard. Say where: boxes without a position lie half over each other. ${LAYOUT}`,
        BoardInput.extend(NodeFields.shape),
        (diagram, { position, data, width, height }) => {
          // A position that is missing counts as 0, 0. The place is then searched from there, so
          // on an empty board three boxes without a position land at x 0, 24 and 48. A position
          // given by the agent goes through the same search.
          const free = findFreePosition(diagram, position ?? { x: 0, y: 0 })
          const created = createNode(diagram, { position: free, data, width, height })
          // The whole box is the result, as the answer has to tell the agent the new id: without
          // it the box could not be connected or changed later.
          return { diagram: created.diagram, result: created.node }
        },
        (node) => `Nodo ${node.id} creado: ${JSON.stringify(node.data.label)}.`,
      ),
      defineEdit(
        'flowboard_update_node',
        `Change a box of a flowboard. What you leave out stays. ${LAYOUT}`,
        BoardInput.extend({ nodeId: id, ...NodeFields.shape }),
        (diagram, { nodeId, position, data, width, height }) => ({
          diagram: updateNode(diagram, nodeId, { position, data, width, height }),
          result: nodeId,
        }),
        (nodeId) => `Nodo ${nodeId} actualizado.`,
      ),
      defineEdit(
        'flowboard_delete_nodes',
        'Delete boxes of a flowboard, with their arrows.',
        BoardInput.extend({ nodeIds: ids }),
        (diagram, { nodeIds }) => ({ diagram: deleteNodes(diagram, nodeIds), result: nodeIds.length }),
        (count) => `${count} nodo(s) borrado(s) (con sus conexiones).`,
      ),
      defineEdit(
        'flowboard_connect',
        'Draw an arrow from one box of a flowboard to another.',
        BoardInput.extend({ source: id, target: id }),
        (diagram, { source, target }) => {
          // Throws when one of the ends is not on the board, so no arrow is drawn into the void.
          const connected = connectNodes(diagram, { source, target })
          return { diagram: connected.diagram, result: connected.edge }
        },
        ({ id: edgeId, source, target }) => `Conexión ${edgeId} creada de ${source} a ${target}.`,
      ),
      defineEdit(
        'flowboard_update_connection',
        'Change how an arrow of a flowboard looks. What you leave out stays.',
        BoardInput.extend({ edgeId: id, ...EdgeFields.shape }),
        (diagram, { edgeId, flowboardId: _board, projectId: _project, ...style }) => ({
          diagram: updateEdge(diagram, edgeId, style),
          result: edgeId,
        }),
        (edgeId) => `Conexión ${edgeId} actualizada.`,
      ),
      defineEdit(
        'flowboard_delete_connections',
        'Delete arrows of a flowboard. Their boxes stay.',
        BoardInput.extend({ edgeIds: ids }),
        (diagram, { edgeIds }) => ({ diagram: deleteEdges(diagram, edgeIds), result: edgeIds.length }),
        (count) => `${count} conexión(es) borrada(s).`,
      ),
      createTool({
        name: 'flowboard_replace_diagram',
        description: `Replace all boxes and arrows of a flowboard that you have read whole. What others have drawn since stays. ${LAYOUT} ${PERSON}`,
        inputSchema: BoardInput.extend({ nodes: z.array(FlowboardNodeSchema), edges: z.array(FlowboardEdgeSchema) }),
        declaration: writing,
        maxRetries: 0,
        // What remains after nodes and edges are taken out is the address of the board, its
        // flowboardId and projectId.
        async execute({ nodes, edges, ...board }, caller) {
          const { flowboard, refused } = await boards.replace(board, caller, { nodes, edges })
          // Counts what was saved, not what was sent, and the two can differ: when 599 boxes are
          // sent and one that the agent had not read stays, the answer says 600.
          const { diagram } = flowboard
          const count = `${diagram.nodes.length} nodo(s), ${diagram.edges.length} conexión(es)`
          return withRefusals(`Diagrama guardado: ${count}.`, refused)
        },
      }),
      defineStep(
        'flowboard_undo',
        'Take back your own last change to a flowboard in this conversation. It is refused when somebody else has changed the board since.',
        'undo',
        'Deshecho',
      ),
      defineStep('flowboard_redo', 'Make a change again that flowboard_undo has taken back.', 'redo', 'Rehecho'),
      createTool({
        name: 'flowboard_create',
        description:
          'Create a flowboard in the project, with a conversation of its own that begins with your summary of what it is for.',
        inputSchema: ProjectInput.extend({ title: id, summary: id }),
        declaration: writing,
        maxRetries: 0,
        async execute(input) {
          // The caller is not needed here, as AgentBoards already knows the session it was made
          // for and can take the project from it.
          const { projectId, id: flowboardId, title } = await boards.create(input)
          // A board and its conversation share one id, so the same value is given under both
          // names.
          return { projectId, flowboardId, sessionId: flowboardId, title }
        },
      }),
      createTool({
        name: 'flowboard_search_icons',
        description: 'Find icons for the boxes of flowboards by English words, such as "arrow up".',
        inputSchema: z.object({
          query: z.string(),
          collection: z
            .enum(Object.keys(FLOWBOARD_ICON_NAMES) as (keyof typeof FLOWBOARD_ICON_NAMES)[])
            .optional()
            .describe('"ph" has line icons in the colour of the text, "fluent-emoji-flat" coloured pictures.'),
          offset: z.int().nonnegative().default(0),
          limit: z.int().positive().max(200).default(50),
        }),
        declaration: reading,
        async execute({ query, collection, offset, limit }) {
          // All matches are fetched first and cut afterwards, so that total tells the agent how
          // many there are beyond this page.
          const icons = searchFlowboardIcons(query, collection)
          // With offset 50 and limit 50 this gives the matches 50 to 99. An offset past the end
          // gives an empty list, and total still tells why.
          return { total: icons.length, offset, icons: icons.slice(offset, offset + limit) }
        },
      }),
    ],
  }
}

/** Tells the agent which of its changes the person's own have kept out, so that it does not try again. */
function withRefusals(text: string, refused: readonly RefusedFlowboardChange[]): string {
  // A refusal with a field is a value that was not applied, written as the box id and the field,
  // such as "n1.position".
  const fields = refused.flatMap((change) => (change.field === undefined ? [] : `${change.id}.${change.field}`))
  // A refusal without a field concerns the whole box or arrow, which was to be deleted and was
  // kept.
  const kept = refused.flatMap((change) => (change.field === undefined ? change.id : []))
  // A sentence with nothing to name becomes false and is filtered out before joining. Without
  // refusals the text comes back unchanged.
  return [
    text,
    fields.length > 0 &&
      `The user pinned these by editing them, so your values were not applied: ${fields.join(', ')}.`,
    kept.length > 0 && `These were kept because the user had edited them, you cannot delete them: ${kept.join(', ')}.`,
  ]
    .filter((sentence) => sentence !== false)
    .join(' ')
}

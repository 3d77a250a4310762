import { setImmediate } from 'node:timers/promises'
import { isRecord } from '@loomdesk/engine-shared'
import {
  type FlowboardDiagram,
  FlowboardDiagramSchema,
  FlowboardEdgeSchema,
  FlowboardNodeDataSchema,
  FlowboardNodeSchema,
  type FlowboardRevision,
  FlowboardRevisionSchema,
} from '@loomdesk/ipc/areas/flowboard'
import { z } from 'zod'

/** After the first revision, which says when the board was created, so many of the newest are kept. */
const KEPT_REVISIONS = 50

const PinnedFieldsSchema = z.record(z.string(), z.array(z.string())).optional()

/** What the file says beside the revisions. What a later version has added stays. */
const BoardHeadSchema = z.looseObject({
  /** The version of the format. A later one gives the rest another meaning. */
  version: z.literal(1).optional(),
  title: z.string(),
  /** What the board was created for, until its conversation begins with that. */
  pendingSessionSummary: z.string().trim().min(1).optional(),
  /** What the person has set by hand. */
  fijados: z.looseObject({ nodos: PinnedFieldsSchema, conexiones: PinnedFieldsSchema }).optional(),
})

const BoardSchema = BoardHeadSchema.extend({ revisions: z.array(FlowboardRevisionSchema).nonempty() })

export type BoardHead = z.infer<typeof BoardHeadSchema>

export interface Board {
  head: BoardHead
  /**
   * All revisions, the oldest first. They never change, and each write repeats nearly all: so they stay as they are
   * written.
   */
  revisions: readonly StoredRevision[]
  latest: FlowboardRevision
  /** The latest diagram as it is written, with what only a later version knows. Absent until it is needed. */
  written?: unknown
}

interface StoredRevision {
  timestamp: number
  bytes: Buffer
}

export function isBoard(value: unknown): boolean {
  return BoardSchema.safeParse(value).success
}

/** The value has to be a board. */
export function toBoard(value: unknown): Board {
  const { revisions, ...head } = BoardSchema.parse(value)
  const stored = (value as { revisions: object[] }).revisions
  return {
    head,
    revisions: revisions.map(({ timestamp }, index) => ({ timestamp, bytes: toBytes(stored[index]!) })),
    latest: revisions.at(-1)!,
  }
}

/**
 * Reads a file as `writeBoard` has written it, revision by revision, so that a large one keeps nobody waiting. Undefined: it is
 * written in another way, or damaged.
 */
export async function readBoard(file: Buffer): Promise<Board | undefined> {
  const begin = file.indexOf(REVISIONS)
  const end = file.length - END.length
  if (begin === -1 || !file.subarray(end).equals(END)) return undefined
  try {
    const head = BoardHeadSchema.parse(JSON.parse(`${file.toString('utf8', 0, begin)}\n}`))
    const revisions: StoredRevision[] = []
    let latest: FlowboardRevision | undefined
    for (let from = begin + REVISIONS.length; from < end;) {
      const next = file.indexOf(BETWEEN, from)
      // Up to the brace that closes it.
      const to = next === -1 ? end : next + BETWEEN.indexOf(',')
      const bytes = file.subarray(from, to)
      latest = readRevision(bytes)
      revisions.push({ timestamp: latest.timestamp, bytes })
      from = to + COMMA.length
      await setImmediate()
    }
    return latest && { head, revisions, latest }
  } catch (error) {
    if (error instanceof SyntaxError || error instanceof z.ZodError) return undefined
    throw error
  }
}

/** The pieces of the file: JSON with two spaces for each level. */
export function writeBoard({ head, revisions }: Board): Buffer[] {
  const begin = Buffer.from(JSON.stringify(head, null, 2).slice(0, -'\n}'.length))
  const written = revisions.flatMap(({ bytes }, index) => (index === 0 ? [bytes] : [COMMA, bytes]))
  return [begin, REVISIONS, ...written, END]
}

export function readRevision(bytes: Buffer): FlowboardRevision {
  return FlowboardRevisionSchema.parse(JSON.parse(bytes.toString()))
}

export function addRevision(board: Board, head: BoardHead, revision: FlowboardRevision): Board {
  const written = keepUnknownFields(board.written ?? readWritten(board), revision.diagram)
  const bytes = toBytes({ ...revision, diagram: written })
  const [first, ...later] = [...board.revisions, { timestamp: revision.timestamp, bytes }]
  return { head, revisions: [first, ...later.slice(-KEPT_REVISIONS)], latest: revision, written }
}

const REVISIONS = Buffer.from(',\n  "revisions": [\n')
const BETWEEN = Buffer.from('\n    },\n    {')
const COMMA = Buffer.from(',\n')
const END = Buffer.from('\n  ]\n}')

function toBytes(revision: object): Buffer {
  // The lists around it bring its indentation.
  return Buffer.from(JSON.stringify([[revision]], null, 2).slice('[\n  [\n'.length, -'\n  ]\n]'.length))
}

function readWritten({ revisions }: Board): unknown {
  return (JSON.parse(revisions.at(-1)!.bytes.toString()) as { diagram: unknown }).diagram
}

/** Boxes and lines keep what a later version has written into them. */
function keepUnknownFields(before: unknown, after: FlowboardDiagram): FlowboardDiagram {
  if (!isRecord(before)) return after
  const [nodes, edges] = [indexById(before.nodes), indexById(before.edges)]
  return {
    ...omitKnown(before, FlowboardDiagramSchema.shape),
    ...after,
    nodes: after.nodes.map((node) => {
      const known = nodes.get(node.id)
      const data = { ...omitKnown(known?.data, FlowboardNodeDataSchema.shape), ...node.data }
      return { ...omitKnown(known, FlowboardNodeSchema.shape), ...node, data }
    }),
    edges: after.edges.map((edge) => ({ ...omitKnown(edges.get(edge.id), FlowboardEdgeSchema.shape), ...edge })),
  }
}

function indexById(items: unknown): Map<unknown, Record<string, unknown>> {
  return new Map((Array.isArray(items) ? items : []).filter(isRecord).map((item) => [item.id, item]))
}

function omitKnown(value: unknown, shape: object): object {
  return Object.fromEntries(Object.entries(isRecord(value) ? value : {}).filter(([field]) => !(field in shape)))
}

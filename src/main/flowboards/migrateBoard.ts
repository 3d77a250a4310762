/*
 * Turns a stored board that has a single diagram into one with a list of revisions, and translates
 * diagrams of the old editor into the boxes and edges of today. migrateBoard wraps the board,
 * migrateDiagram decides whether its diagram needs translating, and translateDiagram maps the
 * fields. What is not recognised is returned untouched, and the result stays of unknown type, so
 * it still has to be checked by whoever reads it.
 */
import { isRecord } from '@loomdesk/engine-shared'
import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { z } from 'zod'
import { createEmptyDiagram, withoutLooseEdges } from '../../shared/flowboards/diagram.ts'

/** Gives boards of before there were revisions the form of today. All else passes as it is. */
export function migrateBoard(value: unknown, now: () => number): unknown {
  // A board that already has revisions stops here, which makes a second run harmless. So does a
  // value with no diagram at all, as there is nothing to wrap.
  if (!isRecord(value) || 'revisions' in value || !('diagram' in value)) return value
  // A missing date and one that cannot be parsed both end as NaN, and the current time is used for
  // them below.
  const updatedAt = typeof value.updatedAt === 'string' ? Date.parse(value.updatedAt) : Number.NaN
  return {
    title: typeof value.title === 'string' ? value.title : '',
    revisions: [
      {
        revision: 0,
        timestamp: Number.isNaN(updatedAt) ? now() : updatedAt,
        source: 'user',
        diagram: migrateDiagram(value.diagram),
      },
    ],
  }
}

/**
 * Null means a board on which nothing was drawn. An old diagram that fails the schema is returned
 * as it came, and not replaced by an empty one, so its content is not lost here.
 */
function migrateDiagram(diagram: unknown): unknown {
  if (diagram === null) return createEmptyDiagram()
  if (!isOfOldEditor(diagram)) return diagram
  const { success, data } = OldDiagramSchema.safeParse(diagram)
  return success ? translateDiagram(data) : diagram
}

function isOfOldEditor(diagram: unknown): boolean {
  if (!isRecord(diagram) || !Array.isArray(diagram.nodes)) return false
  // Only the first box is looked at. In an empty list it is undefined, and then a version text
  // alone marks the diagram as old.
  const [first]: unknown[] = diagram.nodes
  return typeof diagram.version === 'string' || (isRecord(first) && 'x' in first && !('position' in first))
}

/**
 * A wrong type or an empty text turns into undefined instead of failing the whole diagram, so the
 * defaults in translateDiagram step in.
 */
const text = z.string().min(1).optional().catch(undefined)
const number = z.number().optional().catch(undefined)

/** A diagram of the old editor. Only what a box or a line cannot be without has to be sound. */
const OldDiagramSchema = z.object({
  nodes: z.array(
    z.object({
      id: z.string(),
      x: z.number(),
      y: z.number(),
      width: number,
      height: number,
      shape: text,
      label: text,
      fill: text,
      stroke: text,
      textColor: text,
    }),
  ),
  edges: z
    .array(
      z.object({
        id: z.string(),
        fromNodeId: z.string(),
        toNodeId: z.string(),
        lineType: text,
        startArrow: text,
        endArrow: text,
        label: text,
        stroke: text,
        strokeWidth: number,
        strokeStyle: text,
      }),
    )
    .default([]),
  viewport: z.object({ panX: z.number(), panY: z.number(), zoom: z.number() }).optional().catch(undefined),
})

/**
 * A shape that is missing from this table keeps its name.
 */
const SHAPES: Readonly<Record<string, string>> = {
  rect: 'rectangle',
  'rounded-rect': 'rounded',
  circle: 'ellipse',
  oval: 'ellipse',
}

/**
 * A line type that is missing from this table becomes "smoothstep", as does a line without a type.
 */
const ROUTINGS: Readonly<Record<string, string>> = {
  orthogonal: 'smoothstep',
  straight: 'straight',
  curved: 'default',
  bezier: 'default',
}

/**
 * A circle at x 10, y 20 becomes an "ellipse" with the position { x: 10, y: 20 }. A line with
 * nothing but its ends becomes a "smoothstep" edge with no marker at its start and "arrowclosed"
 * at its end. Any stroke style other than "solid", such as "dotted", becomes dashed.
 */
function translateDiagram({ nodes, edges, viewport }: z.infer<typeof OldDiagramSchema>): FlowboardDiagram {
  // The schema checks only that the ends of a line are texts, not that such boxes exist, so the
  // edges pass through this together with the boxes.
  return withoutLooseEdges({
    nodes: nodes.map(({ id, x, y, width, height, shape = 'rectangle', label = '', ...colors }) => ({
      id,
      position: { x, y },
      data: { label, shape: SHAPES[shape] ?? shape, ...colors },
      width,
      height,
    })),
    edges: edges.map(({ id, fromNodeId, toNodeId, lineType = '', startArrow, endArrow, strokeStyle, ...style }) => ({
      id,
      source: fromNodeId,
      target: toNodeId,
      routing: ROUTINGS[lineType] ?? 'smoothstep',
      markerStart: translateArrow(startArrow ?? 'none'),
      markerEnd: translateArrow(endArrow ?? 'arrow'),
      ...style,
      ...(strokeStyle !== undefined && strokeStyle !== 'solid' && { dashed: true }),
    })),
    ...(viewport && { viewport: { x: viewport.panX, y: viewport.panY, zoom: viewport.zoom } }),
  })
}

/**
 * All kinds of arrowheads fall together into one; only "none" keeps its meaning.
 */
function translateArrow(arrow: string): string {
  return arrow === 'none' ? 'none' : 'arrowclosed'
}

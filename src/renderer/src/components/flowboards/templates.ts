/*
 * Builds ready-made diagrams with translated labels. Three templates describe their boxes and
 * lines in short tables, which buildDiagram turns into nodes and edges, while the kanban one works
 * out its places from a list of columns. Both ways begin with an empty diagram and go on with the
 * one that createNode or connectNodes returns, so a step that drops this result loses its box or
 * line. Labels are translated only when `build` runs, in the language of the `t` it gets.
 */
import type { FlowboardDiagram, FlowboardNodeData } from '@loomdesk/ipc/areas/flowboard'
import type { ParseKeys, TFunction } from 'i18next'
import { connectNodes, createEmptyDiagram, createNode } from '../../../../shared/flowboards/diagram.ts'

interface Template {
  id: string
  label: ParseKeys
  build(t: TFunction): FlowboardDiagram
}

/**
 * The kanban columns write out the same three pairs of colours, so a new shade here has to be set
 * in COLUMNS too if the templates are to match.
 */
const BLUE = { fill: '#BAE6FD', stroke: '#0284C7' }
const GREEN = { fill: '#BBF7D0', stroke: '#16A34A' }
const YELLOW = { fill: '#FEF08A', stroke: '#EAB308' }

/** What a board can begin with. */
export const TEMPLATES: readonly Template[] = [
  {
    id: 'mindmap',
    label: 'flowboard.templateMindmap',
    build: (t) =>
      buildDiagram(
        {
          topic: [300, 180, t('flowboard.templateContent.mindmap.topic'), { shape: 'ellipse', ...YELLOW }],
          first: [20, 60, t('flowboard.templateContent.mindmap.idea1'), { shape: 'rounded' }],
          second: [580, 60, t('flowboard.templateContent.mindmap.idea2'), { shape: 'rounded' }],
          third: [20, 320, t('flowboard.templateContent.mindmap.idea3'), { shape: 'rounded' }],
          fourth: [580, 320, t('flowboard.templateContent.mindmap.idea4'), { shape: 'rounded' }],
        },
        ['topic first', 'topic second', 'topic third', 'topic fourth'],
        { markerEnd: 'none', routing: 'default' },
      ),
  },
  {
    id: 'flowchart',
    label: 'flowboard.templateFlowchart',
    // The last line leads back up from `again` at 480, 290 to `step` at 200, 140. It names its
    // sides, out at the top and in at the right.
    build: (t) =>
      buildDiagram(
        {
          start: [200, 0, t('flowboard.templateContent.flowchart.start'), { shape: 'ellipse', ...GREEN }],
          step: [200, 140, t('flowboard.templateContent.flowchart.step'), {}],
          decision: [200, 270, t('flowboard.templateContent.flowchart.decision'), { shape: 'diamond', ...YELLOW }],
          again: [480, 290, t('flowboard.templateContent.flowchart.again'), {}],
          end: [200, 450, t('flowboard.templateContent.flowchart.end'), { shape: 'ellipse', ...GREEN }],
        },
        [
          'start step',
          'step decision',
          `decision end ${t('flowboard.templateContent.flowchart.yes')}`,
          `decision again ${t('flowboard.templateContent.flowchart.no')}`,
          'again:top step:right',
        ],
      ),
  },
  {
    id: 'architecture',
    label: 'flowboard.templateArchitecture',
    build: (t) =>
      buildDiagram(
        {
          client: [0, 100, t('flowboard.templateContent.architecture.client'), { shape: 'rounded', ...BLUE }],
          service: [260, 100, t('flowboard.templateContent.architecture.service'), { shape: 'hexagon', ...YELLOW }],
          data: [520, 20, t('flowboard.templateContent.architecture.data'), { icon: 'ph:database', ...GREEN }],
          other: [520, 160, t('flowboard.templateContent.architecture.other'), { shape: 'cloud' }],
        },
        ['client service', 'service data', 'service other'],
      ),
  },
  { id: 'kanban', label: 'flowboard.templateKanban', build: buildKanban },
]

const COLUMNS = [
  { title: 'todo', x: 80, light: '#FEF08A', strong: '#EAB308', items: ['todoItem1', 'todoItem2'] },
  { title: 'doing', x: 380, light: '#BAE6FD', strong: '#0284C7', items: ['doingItem1'] },
  { title: 'done', x: 680, light: '#BBF7D0', strong: '#16A34A', items: ['doneItem1'] },
] as const

function buildKanban(t: TFunction): FlowboardDiagram {
  let diagram = createEmptyDiagram()
  for (const { title, x, light, strong, items } of COLUMNS) {
    const label = t(`flowboard.templateContent.kanban.${title}`)
    const head = { label, shape: 'rounded', fill: strong, stroke: strong, textColor: '#0F172A' }
    diagram = createNode(diagram, { position: { x, y: 60 }, width: 220, height: 60, data: head }).diagram
    for (const [index, item] of items.entries()) {
      const data = {
        label: t(`flowboard.templateContent.kanban.${item}`),
        shape: 'document',
        fill: light,
        stroke: strong,
        textColor: '#713F12',
      }
      const position = { x: x + 10, y: 150 + index * 110 }
      diagram = createNode(diagram, { position, width: 200, height: 90, data }).diagram
    }
  }
  return diagram
}

type BoxOfTemplate = [x: number, y: number, label: string, look: Partial<FlowboardNodeData>]

/** Each line names its two boxes, with the side where that is not the nearest one, and may have a label behind them. */
function buildDiagram(
  boxes: Readonly<Record<string, BoxOfTemplate>>,
  lines: readonly string[],
  style = {},
): FlowboardDiagram {
  let diagram = createEmptyDiagram()
  const ids: Record<string, string> = {}
  for (const [name, [x, y, label, look]] of Object.entries(boxes)) {
    const created = createNode(diagram, { position: { x, y }, data: { label, ...look } })
    diagram = created.diagram
    ids[name] = created.node.id
  }
  for (const line of lines) {
    // Only the first two words are boxes, and the rest is joined again, so a translated label may
    // contain spaces but the name of a box neither a space nor a colon. `again:top step:right`
    // gives the sides `top` and `right`; without a colon the side stays undefined.
    const [from = '', to = '', ...label] = line.split(' ')
    const [[source = '', sourceHandle], [target = '', targetHandle]] = [from.split(':'), to.split(':')]
    // The compiler does not compare these names with the keys of `boxes`: a misspelled one would
    // reach connectNodes as undefined.
    const ends = { source: ids[source]!, target: ids[target]!, sourceHandle, targetHandle }
    // A line of two words, such as `client service`, leaves an empty text here, which becomes no
    // label at all.
    diagram = connectNodes(diagram, { ...ends, ...style, label: label.join(' ') || undefined }).diagram
  }
  return diagram
}

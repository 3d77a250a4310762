/*
 * Shows the fields for one box, one connection, several boxes or, with nothing selected, the
 * board. Each change builds a whole new diagram from the one in the props and hands it to
 * `onChange`; no copy of it is kept in state. Fields of a box or a connection add a `row` made of
 * the item's id and the property, which lets typing in one field become a single step for undo.
 * The settings of the grid take their own way through `onSettings` and aren't part of the diagram.
 */
import type { FlowboardDiagram, FlowboardEdge, FlowboardNode } from '@loomdesk/ipc/areas/flowboard'
import { FLOWBOARD_MARKERS, FLOWBOARD_ROUTINGS, FLOWBOARD_SHAPE_ORDER } from '@loomdesk/ipc/constants/flowboard'
import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignHorizontalDistributeCenter,
  AlignStartHorizontal,
  AlignStartVertical,
  AlignVerticalDistributeCenter,
  BringToFront,
  SendToBack,
  Spline,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { type Alignment, alignNodes, distributeNodes } from '../../../../shared/flowboards/arrange.ts'
import {
  bringToFront,
  type EdgeChanges,
  getNodeSize,
  type NodeChanges,
  sendToBack,
  updateEdge,
  updateNode,
} from '../../../../shared/flowboards/diagram.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Checkbox, ConfirmModal, Field, Icon, IconButton, Input, Select, Textarea } from '../ui/index.ts'
import { ColorField } from './ColorField.tsx'
import { IconPicker } from './IconPicker.tsx'

/**
 * Supplies both the choices of the field and the type of `grid`. The canvas needs a background
 * variant for each entry except `none`, for which it draws no grid.
 */
const GRIDS = ['dots', 'lines', 'cross', 'none'] as const

export interface CanvasSettings {
  grid: (typeof GRIDS)[number]
  /**
   * The distance between the lines or points of the grid. Its field keeps it between 4 and 400.
   */
  spacing: number
}

export interface FlowboardInspectorProps {
  /**
   * Has to be the latest state: each change starts from it and replaces the whole, so an older one
   * would take newer changes back.
   */
  diagram: FlowboardDiagram
  nodeIds: readonly string[]
  edgeIds: readonly string[]
  /** Changes with the same `row` that follow each other are one step for undo. */
  onChange(diagram: FlowboardDiagram, row?: string): void
  onConnect(source: string, target: string): void
  onSelectAll(): void
  settings: CanvasSettings
  onSettings(settings: CanvasSettings): void
}

/** What can be changed of the selection, or of the board while nothing is selected. */
export function FlowboardInspector(props: FlowboardInspectorProps) {
  const { diagram, nodeIds, edgeIds } = props
  const [nodeId] = nodeIds
  const node = nodeIds.length === 1 && diagram.nodes.find(({ id }) => id === nodeId)
  // Connections count only while no box is selected. One box together with its lines therefore
  // still shows the fields of the box.
  const edge = nodeIds.length === 0 && edgeIds.length === 1 && diagram.edges.find(({ id }) => id === edgeIds[0])
  // The `key` gives each box fresh fields, so a number half typed for one doesn't appear in the
  // fields of the next.
  if (node) return <BoxFields key={node.id} {...props} node={node} />
  if (edge) return <ConnectionFields key={edge.id} {...props} edge={edge} />
  if (nodeIds.length > 1) return <SeveralBoxes {...props} />
  if (edgeIds.length === 0) return <BoardFields {...props} />
  // Several connections without a box end here, and the inspector stays empty.
  return null
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-3">
      <h3 className="font-semibold">{title}</h3>
      {children}
    </section>
  )
}

const Row = ({ children }: { children: ReactNode }) => <div className="flex items-end gap-2">{children}</div>

interface NumberFieldProps {
  /** Where one field has several numbers. */
  label?: string
  value: number
  min?: number
  max?: number
  step?: number
  /**
   * Called only with numbers from `min` to `max`, so callers needn't check the range again.
   */
  onChange(value: number): void
}

/** Takes a number as soon as it is one that fits, and leaves alone what is still being typed: "-" or the "1" of "150". */
function NumberField({ label, value, min = -Infinity, max = Infinity, step, onChange }: NumberFieldProps) {
  // What has been typed, shown in place of `value` until the field loses the focus. After that,
  // the field shows the value that really holds, even if the typed text was never taken.
  const [typed, setTyped] = useState<string>()
  return (
    <Input
      type="number"
      {...(label !== undefined && { 'aria-label': label, title: label })}
      {...{ min, max, step }}
      value={typed ?? value}
      onBlur={() => setTyped(undefined)}
      onChange={({ target }) => {
        setTyped(target.value)
        const number = target.valueAsNumber
        // An empty or unfinished entry is NaN, which fails both comparisons. With a minimum of 24,
        // typing 150 holds back 1 and 15 and reports only 150.
        if (number >= min && number <= max) onChange(number)
      }}
    />
  )
}

function BoxFields({ diagram, node, onChange }: FlowboardInspectorProps & { node: FlowboardNode }) {
  const { t } = useTranslation()
  const { id, data, position } = node
  // The fields show rounded numbers, but the box keeps its exact ones until somebody types: a
  // width of 120.4 is shown as 120 and stays 120.4. A new X likewise leaves the exact Y alone.
  const { width, height } = getNodeSize(node)
  const change = (changes: NodeChanges) => {
    // Names the undo row after the first changed property, looking inside `data` if there is one.
    // For a box `b1`, a new fill gives `b1 fill` and a new width `b1 width`, while X and Y share
    // `b1 position`. Only the first key counts, so each call should change one property.
    const [field] = Object.keys(changes.data ?? changes)
    onChange(updateNode(diagram, id, changes), `${id} ${field}`)
  }
  return (
    <Section title={t('flowboard.box')}>
      <Field label={t('flowboard.text')}>
        <Textarea
          minRows={1}
          maxRows={6}
          value={data.label}
          onChange={(event) => change({ data: { label: event.target.value } })}
        />
      </Field>
      <Field label={t('flowboard.shapeLabel')}>
        <Select
          value={data.shape}
          className="w-full"
          onChange={(event) => change({ data: { shape: event.target.value } })}
          options={FLOWBOARD_SHAPE_ORDER.map((value) => ({ value, label: t(`flowboard.shape.${value}`) }))}
        />
      </Field>
      <Row>
        <ColorField label={t('flowboard.fill')} color={data.fill} onChange={(fill) => change({ data: { fill } })} />
        <ColorField
          label={t('flowboard.line')}
          color={data.stroke}
          onChange={(stroke) => change({ data: { stroke } })}
        />
        <ColorField
          label={t('flowboard.textColor')}
          color={data.textColor}
          onChange={(textColor) => change({ data: { textColor } })}
        />
      </Row>
      <IconPicker icon={data.icon} onChange={(icon) => change({ data: { icon } })} />
      <Field label={t('flowboard.size')}>
        <Row>
          <NumberField
            label={t('flowboard.width')}
            min={24}
            value={Math.round(width)}
            onChange={(value) => change({ width: value })}
          />
          <NumberField
            label={t('flowboard.height')}
            min={24}
            value={Math.round(height)}
            onChange={(value) => change({ height: value })}
          />
        </Row>
      </Field>
      <Field label={t('flowboard.position')}>
        <Row>
          <NumberField
            label="X"
            value={Math.round(position.x)}
            onChange={(x) => change({ position: { ...position, x } })}
          />
          <NumberField
            label="Y"
            value={Math.round(position.y)}
            onChange={(y) => change({ position: { ...position, y } })}
          />
        </Row>
      </Field>
      <Row>
        <IconButton
          icon={BringToFront}
          label={t('flowboard.toFront')}
          onClick={() => onChange(bringToFront(diagram, id))}
        />
        <IconButton icon={SendToBack} label={t('flowboard.toBack')} onClick={() => onChange(sendToBack(diagram, id))} />
      </Row>
    </Section>
  )
}

function ConnectionFields({ diagram, edge, onChange }: FlowboardInspectorProps & { edge: FlowboardEdge }) {
  const { t } = useTranslation()
  // The row is formed as for a box: a new label of the connection `c1` gives `c1 label`. An
  // emptied label and a cleared tick for dashes are passed as null, and the fields show a missing
  // label as empty, missing dashes as unticked and a missing width as 1.5.
  const change = (changes: EdgeChanges) =>
    onChange(updateEdge(diagram, edge.id, changes), `${edge.id} ${Object.keys(changes)[0]}`)
  const markers = FLOWBOARD_MARKERS.map((value) => ({ value, label: t(`flowboard.marker.${value}`) }))
  return (
    <Section title={t('flowboard.connection')}>
      <Field label={t('flowboard.label')}>
        <Input
          value={edge.label ?? ''}
          onChange={(event) => change({ label: event.target.value === '' ? null : event.target.value })}
        />
      </Field>
      <Field label={t('flowboard.routingLabel')}>
        <Select
          value={edge.routing}
          className="w-full"
          onChange={(event) => change({ routing: event.target.value })}
          options={FLOWBOARD_ROUTINGS.map((value) => ({ value, label: t(`flowboard.routing.${value}`) }))}
        />
      </Field>
      <Row>
        <Field label={t('flowboard.markerStart')} className="min-w-0 flex-1">
          <Select
            value={edge.markerStart}
            options={markers}
            className="w-full"
            onChange={(event) => change({ markerStart: event.target.value })}
          />
        </Field>
        <Field label={t('flowboard.markerEnd')} className="min-w-0 flex-1">
          <Select
            value={edge.markerEnd}
            options={markers}
            className="w-full"
            onChange={(event) => change({ markerEnd: event.target.value })}
          />
        </Field>
      </Row>
      <Row>
        <ColorField label={t('flowboard.line')} color={edge.stroke} onChange={(stroke) => change({ stroke })} />
        <Field label={t('flowboard.width')} className="min-w-0 flex-1">
          <NumberField
            min={0.5}
            max={24}
            step={0.5}
            value={edge.strokeWidth ?? 1.5}
            onChange={(strokeWidth) => change({ strokeWidth })}
          />
        </Field>
      </Row>
      <Checkbox checked={edge.dashed ?? false} onCheckedChange={(dashed) => change({ dashed: dashed || null })}>
        {t('flowboard.dashed')}
      </Checkbox>
    </Section>
  )
}

/**
 * The icons are named after the line along which the boxes are placed: `left` lines them up on a
 * vertical one, hence `AlignStartVertical`. The order fills the grid of three columns, with the
 * horizontal places in the first row and the vertical ones in the second. `satisfies` checks the
 * names but keeps them literal for the translation keys.
 */
const ALIGNMENTS = [
  ['left', AlignStartVertical],
  ['center', AlignCenterVertical],
  ['right', AlignEndVertical],
  ['top', AlignStartHorizontal],
  ['middle', AlignCenterHorizontal],
  ['bottom', AlignEndHorizontal],
] as const satisfies readonly (readonly [Alignment, unknown])[]

function SeveralBoxes({ diagram, nodeIds, onChange, onConnect }: FlowboardInspectorProps) {
  const { t } = useTranslation()
  // The order of the ids gives the line its direction, from the first to the second. Both exist
  // when the button is pressed, as it is shown only for exactly two boxes.
  const [first, second] = nodeIds
  // Distributing needs a box between two outer ones, so its buttons appear from the third box on.
  return (
    <Section title={t('flowboard.boxCount', { count: nodeIds.length })}>
      <div className="grid w-max grid-cols-3">
        {ALIGNMENTS.map(([alignment, icon]) => (
          <IconButton
            key={alignment}
            icon={icon}
            label={t(`flowboard.align.${alignment}`)}
            onClick={() => onChange(alignNodes(diagram, nodeIds, alignment))}
          />
        ))}
        {nodeIds.length > 2 && (
          <>
            <IconButton
              icon={AlignHorizontalDistributeCenter}
              label={t('flowboard.distributeX')}
              onClick={() => onChange(distributeNodes(diagram, nodeIds, 'x'))}
            />
            <IconButton
              icon={AlignVerticalDistributeCenter}
              label={t('flowboard.distributeY')}
              onClick={() => onChange(distributeNodes(diagram, nodeIds, 'y'))}
            />
          </>
        )}
      </div>
      {nodeIds.length === 2 && (
        <Button variant="secondary" className="w-max" onClick={() => onConnect(first!, second!)}>
          <Icon icon={Spline} />
          {t('flowboard.connect')}
        </Button>
      )}
    </Section>
  )
}

function BoardFields({ diagram, onChange, onSelectAll, settings, onSettings }: FlowboardInspectorProps) {
  // Each of the two grid fields spreads `settings` first, so that changing one leaves the other as
  // it is. These changes don't touch the diagram and so make no step for undo.
  const { t } = useTranslation()
  // Clearing waits for a confirmation. It then empties boxes and connections together, since a
  // line can't stay without the boxes at its ends, and keeps whatever else the diagram holds.
  const [isAsking, setAsking] = useState(false)
  return (
    <Section title={t('flowboard.canvas')}>
      <Row>
        <Field label={t('flowboard.gridLabel')} className="min-w-0 flex-1">
          <Select
            value={settings.grid}
            className="w-full"
            onChange={(event) => onSettings({ ...settings, grid: event.target.value as CanvasSettings['grid'] })}
            options={GRIDS.map((value) => ({ value, label: t(`flowboard.grid.${value}`) }))}
          />
        </Field>
        <Field label={t('flowboard.spacing')} className="w-20">
          <NumberField
            min={4}
            max={400}
            value={settings.spacing}
            onChange={(spacing) => onSettings({ ...settings, spacing })}
          />
        </Field>
      </Row>
      <Button variant="secondary" onClick={onSelectAll}>
        {t('flowboard.selectAll')}
      </Button>
      <Button variant="secondary" disabled={diagram.nodes.length === 0} onClick={() => setAsking(true)}>
        {t('flowboard.clear')}
      </Button>
      <ConfirmModal
        open={isAsking}
        onOpenChange={setAsking}
        destructive
        title={t('flowboard.clearTitle')}
        description={t('flowboard.clearDescription')}
        confirmLabel={t('flowboard.clear')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => onChange({ ...diagram, nodes: [], edges: [] })}
      />
    </Section>
  )
}

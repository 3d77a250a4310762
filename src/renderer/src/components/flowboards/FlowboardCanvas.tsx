/*
 * Shows a board as a canvas with toolbar, inspector, menu and dialogs. The board's store supplies
 * the diagram and the undo state, and a `Drawing` holds the selection and the label being written;
 * from these come the nodes and edges that React Flow draws. React Flow's own changes go back to
 * the drawing, while templates, imports and the inspector's changes pass through `draw`, which
 * puts the current viewport into the diagram. Without the right to write, the inspector, the menu
 * and the shortcuts that change something are left out, and boxes can be neither dragged nor
 * connected.
 */
import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import {
  Background,
  BackgroundVariant,
  ConnectionMode,
  type FinalConnectionState,
  getViewportForBounds,
  MiniMap,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  useViewportStore,
} from '@xyflow/react'
import { LayoutTemplate, SlidersHorizontal, X } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { createEmptyDiagram, setViewport } from '../../../../shared/flowboards/diagram.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { dismissToast, pushToast, Store, tellFailure, useStore } from '../../store/index.ts'
import {
  Button,
  cn,
  ConfirmModal,
  Icon,
  IconButton,
  isTouch,
  Popover,
  PopoverContent,
  PopoverTrigger,
  saveFile,
} from '../ui/index.ts'
import { findBounds } from './boardBounds.ts'
import { BoxView, FarContext } from './BoxView.tsx'
import { CanvasItems, findBoxId } from './canvasItems.ts'
import { Drawing, DrawingContext } from './drawing.ts'
import './flowboard.css'
import { type CanvasSettings, FlowboardInspector, type FlowboardInspectorProps } from './FlowboardInspector.tsx'
import { FlowboardMenu } from './FlowboardMenu.tsx'
import { type CanvasMode, FlowboardToolbar } from './FlowboardToolbar.tsx'
import type { OpenFlowboard } from './openFlowboard.ts'
import { ShortcutsDialog } from './ShortcutsDialog.tsx'
import { TEMPLATES } from './templates.ts'
import { useBoardShortcuts } from './useBoardShortcuts.ts'

interface FlowboardCanvasProps {
  board: OpenFlowboard
  canWrite: boolean
  /** There is no room for the inspector beside the drawing. */
  isCompact: boolean
  /** The size of the panel. */
  size: { width: number; height: number }
}

/**
 * Lives outside the component because React Flow wants the same object on every render; a new one
 * each time makes it warn and draw the nodes anew.
 */
const NODE_TYPES = { box: BoxView }
/**
 * Holds for zooming by hand and for fitting alike, so that fitting never asks for a zoom that the
 * canvas refuses.
 */
const MIN_ZOOM = 0.01
/** Below this zoom nobody can read a label. */
const FAR_ZOOM = 0.2
/** Below this zoom, the drawing comes nearer when somebody writes a label. */
const WRITING_ZOOM = 0.7
const MULTI_SELECTION_KEYS = ['Shift', 'Control', 'Meta']
const GRID_VARIANTS = {
  dots: BackgroundVariant.Dots,
  lines: BackgroundVariant.Lines,
  cross: BackgroundVariant.Cross,
}

/** How the canvas looks. All boards share this until the page closes. */
const canvasSettings = new Store<CanvasSettings>({ grid: 'dots', spacing: 20 })

export function FlowboardCanvas(props: FlowboardCanvasProps) {
  // Made once from the first `board`. To show another board, the component has to be mounted anew,
  // for instance with a different `key`.
  const [drawing] = useState(() => new Drawing(props.board))
  return (
    <ReactFlowProvider>
      <DrawingContext value={drawing}>
        <Canvas {...props} drawing={drawing} />
      </DrawingContext>
    </ReactFlowProvider>
  )
}

/**
 * A component of its own because `useReactFlow` works only below the provider that
 * `FlowboardCanvas` puts around it.
 */
function Canvas({ board, canWrite, isCompact, size, drawing }: FlowboardCanvasProps & { drawing: Drawing }) {
  const { t } = useTranslation()
  const flow = useReactFlow()
  const frame = useRef<HTMLDivElement>(null)
  const container = useRef<HTMLDivElement>(null)
  // As long as the store has no diagram, an empty one takes its place, so nothing below has to
  // check for it.
  const { diagram = createEmptyDiagram(), title, canUndo, canRedo } = useStore(board)
  const selection = useStore(drawing.selection)
  const [items] = useState(() => new CanvasItems())
  const held = useStore(drawing.held)
  // The nodes depend on `held` as well, the edges don't: a change of `held` alone leaves the list
  // of edges as it is.
  const nodes = useMemo(() => items.listNodes(diagram, selection, held), [items, diagram, selection, held])
  const edges = useMemo(() => items.listEdges(diagram, selection), [items, diagram, selection])
  // The third entry of `transform` is the zoom. The result is a boolean that changes only when the
  // zoom crosses 0.2, not with each movement of the board.
  const isFar = useViewportStore(({ transform }) => transform[2] < FAR_ZOOM)
  const [mode, setMode] = useState<CanvasMode>('select')
  const settings = useStore(canvasSettings)
  const [showsShortcuts, setShowsShortcuts] = useState(false)
  // The template that waits for a yes before it replaces the board's content. Undefined keeps that
  // question closed.
  const [template, setTemplate] = useState<string>()
  // A board opens with all of it in view.
  const [firstViewport] = useState(() => findViewport(diagram, size))

  /** Brings the label that is being written near enough, and out from under the tools or the keyboard of a phone. */
  const showLabel = useEffectEvent((panelHeight: number) => {
    // Without an edit no box matches, and the view stays where it is. The same holds if the box
    // has been deleted meanwhile.
    const node = drawing.diagram.nodes.find(({ id }) => id === drawing.editing.getState())
    if (!node) return
    const { x, y, width, height } = findBounds({ nodes: [node] })
    const centre = { x: x + width / 2, y: y + height / 2 }
    const place = flow.flowToScreenPosition(centre)
    const { left, top, right } = container.current!.getBoundingClientRect()
    // The centre of the box has to keep 24 pixels from the sides and the bottom, and 64 from the
    // top, where the tools lie. In a panel that begins at 100 and is 600 high, it may be between
    // 164 and 676 on the screen.
    const isInView =
      place.x > left + 24 && place.x < right - 24 && place.y > top + 64 && place.y < top + panelHeight - 24
    const isNear = flow.getZoom() >= WRITING_ZOOM
    if (isNear && isInView) return
    // A label that is near enough keeps its zoom and is only moved to the middle. At a zoom of
    // 0.5, the view also goes to 1.
    void flow.setCenter(centre.x, centre.y, { zoom: isNear ? flow.getZoom() : 1, duration: 180 })
  })
  // Looks at once, and then with each change of the edited label. A new panel height runs it
  // again, since a label that was in view may now be hidden. The returned function ends the
  // subscription.
  useEffect(() => {
    showLabel(size.height)
    return drawing.editing.subscribe(() => showLabel(size.height))
  }, [drawing, size.height])

  // The viewport is read at the moment of the change, so the diagram carries the place the person
  // is looking at. `row` goes on untouched, for the grouping of undo steps.
  const draw = (next: FlowboardDiagram, row?: string) => board.draw(setViewport(next, flow.getViewport()), row)
  const fit = () => {
    const { width, height } = container.current!.getBoundingClientRect()
    // Takes the diagram from `drawing` because templates and imports call this right after `draw`,
    // when the `diagram` of this render is still the previous one. The container is measured anew,
    // as its size may have changed since the board opened.
    void flow.setViewport(findViewport(drawing.diagram, { width, height }), { duration: 180 })
  }
  const applyTemplate = (id: string) => {
    // The `id` has to be one of `TEMPLATES`; there is no handling for an unknown one. The template
    // gets `t` to build its texts in the current language.
    draw(TEMPLATES.find((known) => known.id === id)!.build(t))
    fit()
  }
  // A template replaces what is on the board, so a board with boxes asks first: the id goes into
  // `template`, which opens the dialog, and its confirmation calls `applyTemplate`. An empty board
  // takes it at once.
  const chooseTemplate = (id: string) => (diagram.nodes.length > 0 ? setTemplate(id) : applyTemplate(id))
  const addBox: Parameters<typeof FlowboardToolbar>[0]['onAddBox'] = (shape) => {
    const { left, top, width, height } = container.current!.getBoundingClientRect()
    // The box goes to the middle of what is in view, wherever the board has been moved. A canvas
    // of 800 by 600 at left 200 and top 100 gives the screen point 600, 400, which is then
    // converted to the board's coordinates.
    const id = drawing.addBox(shape, flow.screenToFlowPosition({ x: left + width / 2, y: top + height / 2 }))
    // The label doesn't begin here: the caller gets a function for it and chooses the moment.
    return () => drawing.beginLabel(id)
  }
  const importFile = async (file: File) => {
    // The text is checked on the other side of the IPC before anything is drawn. A refused file
    // throws, so the board keeps its content and `tellFailure` gets the reason.
    const answer = await invoke('project:flowboardCheckFile', { text: await file.text() })
    if (!answer.ok) throw new Error(answer.detail)
    draw(answer.diagram)
    fit()
  }
  const exportPicture = async () => {
    // A large board takes seconds.
    const notice = pushToast({ title: t('flowboard.drawingPicture'), durationMs: 60_000 })
    let picture: Blob
    try {
      // Loaded only when somebody exports a picture, so opening a board doesn't have to wait for
      // this code.
      const { drawPicture } = await import('./boardPicture.tsx')
      picture = await drawPicture(drawing.diagram)
    } finally {
      // Also runs when drawing fails. Otherwise the notice could stay for up to a minute beside
      // the message about the failure.
      dismissToast(notice)
    }
    await saveFile(nameFile(title, 'png'), picture, 'image/png')
  }
  // Copying and selecting work for readers, too; whatever changes the board is passed only with
  // the right to write. The methods are handed over by themselves, so they must not rely on a
  // `this` from the call.
  const listeners = useBoardShortcuts(frame, container, {
    copy: drawing.copy,
    selectAll: drawing.selectAll,
    deselect: drawing.deselect,
    ...(canWrite && {
      undo: board.undo,
      redo: board.redo,
      delete: drawing.deleteSelected,
      duplicate: drawing.duplicate,
      paste: drawing.paste,
      edit: drawing.edit,
      move: drawing.moveSelected,
    }),
  })

  // Nothing subscribes to `selected` itself. It is read on each render, and the `useStore` calls
  // for the board and the selection bring those renders about.
  const { nodeIds, edgeIds } = drawing.selected
  const inspector: FlowboardInspectorProps = {
    diagram,
    nodeIds,
    edgeIds,
    onChange: draw,
    // Names no side of either box, as with a line that was dropped on a box's body.
    onConnect: (source, target) => drawing.connect({ source, target }),
    onSelectAll: drawing.selectAll,
    settings,
    onSettings: canvasSettings.set,
  }
  const canvas = (
    <div
      ref={container}
      tabIndex={-1}
      role="application"
      aria-label={title}
      className="board relative min-w-0 flex-1 outline-none"
      onPointerDownCapture={({ target }) => {
        // The canvas takes no focus by itself, and the shortcuts belong to where it is.
        const field = (target as Element).closest('button, input, textarea, [tabindex="0"]')
        // React also hands up events from portals, such as menus, though their elements lie
        // elsewhere in the page. `contains` keeps those from pulling the focus to the canvas.
        // Fields, buttons and whatever has a `tabindex` of 0 take the focus themselves.
        if (!field && container.current?.contains(target as Node)) container.current.focus({ preventScroll: true })
      }}
    >
      <FarContext value={isFar}>
        <ReactFlow
          nodes={nodes}
          edges={edges}
          nodeTypes={NODE_TYPES}
          onNodesChange={drawing.takeNodeChanges}
          onEdgesChange={drawing.takeEdgeChanges}
          onConnect={(connection) => drawing.connect(connection)}
          onConnectStart={(_, { nodeId }) => nodeId !== null && drawing.beginConnection(nodeId)}
          onConnectEnd={(event, state) => {
            drawing.endConnection()
            connectToBody(drawing, event, state)
          }}
          isValidConnection={drawing.canConnect}
          connectionMode={ConnectionMode.Loose}
          // Farther from a side, a line ends at the box as a whole.
          connectionRadius={24}
          defaultViewport={firstViewport}
          minZoom={MIN_ZOOM}
          maxZoom={4}
          onlyRenderVisibleElements
          nodesDraggable={canWrite && mode === 'select'}
          nodesConnectable={canWrite}
          selectionOnDrag={mode === 'select'}
          selectionKeyCode={null}
          multiSelectionKeyCode={MULTI_SELECTION_KEYS}
          panOnDrag={mode === 'pan' || PAN_BUTTONS}
          panOnScroll
          autoPanSpeed={6}
          // With a threshold, a box would lag behind the pointer by that distance.
          nodeDragThreshold={0}
          zoomOnDoubleClick={false}
          // The canvas' own deleting would bypass undo.
          deleteKeyCode={null}
          elevateNodesOnSelect={false}
          proOptions={{ hideAttribution: true }}
          ariaLabelConfig={ariaLabels()}
        >
          {settings.grid !== 'none' && (
            <Background
              variant={GRID_VARIANTS[settings.grid]}
              gap={settings.spacing}
              size={settings.grid === 'dots' ? 1.5 : undefined}
            />
          )}
          {!isCompact && diagram.nodes.length > 0 && <MiniMap pannable zoomable />}
        </ReactFlow>
      </FarContext>
      {diagram.nodes.length === 0 && canWrite && <FirstSteps onTemplate={applyTemplate} />}
    </div>
  )
  // The same inspector stands beside the canvas or, in a compact panel, folds into a button next
  // to the tools. Beside the canvas it is 15.5rem wide, so the tools end 16rem from the right
  // edge, which leaves the same gap of 0.5rem as on the left.
  return (
    <div ref={frame} {...listeners} className="relative flex size-full min-h-0">
      <div
        className={cn(
          'pointer-events-none absolute inset-x-2 top-2 z-10 flex justify-center gap-2 *:pointer-events-auto',
          canWrite && !isCompact && 'right-64',
        )}
      >
        <FlowboardToolbar
          {...{ mode, canUndo, canRedo, canWrite, isCompact }}
          onMode={setMode}
          onAddBox={addBox}
          onUndo={board.undo}
          onRedo={board.redo}
          onZoomIn={() => void flow.zoomIn({ duration: 120 })}
          onZoomOut={() => void flow.zoomOut({ duration: 120 })}
          onActualSize={() => void flow.zoomTo(1, { duration: 120 })}
          onFit={fit}
          onShortcuts={() => setShowsShortcuts(true)}
          onExportPicture={() => void tellFailure(exportPicture(), t('flowboard.exportFailed'))}
          onExportFile={() =>
            void tellFailure(
              saveFile(nameFile(title, 'json'), JSON.stringify(drawing.diagram, null, 2), 'application/json'),
              t('flowboard.exportFailed'),
            )
          }
          onImport={(file) => void tellFailure(importFile(file), t('flowboard.importFailed'))}
        />
        {canWrite && isCompact && <FoldedInspector {...inspector} />}
      </div>
      {canWrite ? <FlowboardMenu onTemplate={chooseTemplate}>{canvas}</FlowboardMenu> : canvas}
      {canWrite && !isCompact && (
        <aside
          aria-label={t('flowboard.properties')}
          className="w-62 shrink-0 overflow-y-auto border-l border-border p-3"
        >
          <FlowboardInspector {...inspector} />
        </aside>
      )}
      <ShortcutsDialog open={showsShortcuts} onOpenChange={setShowsShortcuts} />
      <ConfirmModal
        open={template !== undefined}
        onOpenChange={() => setTemplate(undefined)}
        title={t('flowboard.replaceTitle')}
        description={t('flowboard.replaceDescription')}
        confirmLabel={t('flowboard.replace')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => applyTemplate(template!)}
      />
    </div>
  )
}

/** The middle button. The left one selects, and a finger always moves the board. */
const PAN_BUTTONS = [1]

/** The tools lie over the upper edge. */
const MARGINS = { top: '64px', x: '8%', bottom: '8%' } as const

function findViewport(diagram: FlowboardDiagram, { width, height }: { width: number; height: number }) {
  // An empty board has no bounds to fit, and a panel without a size allows no sensible zoom, so
  // both begin at the origin in actual size. Otherwise the zoom is at most 1, so small boards
  // aren't enlarged. A board 4000 wide in a panel of 1000 has 840 left between the margins and
  // gets 840 / 4000 = 0.21, if its height allows that.
  if (diagram.nodes.length === 0 || width === 0 || height === 0) return { x: 0, y: 0, zoom: 1 }
  return getViewportForBounds(findBounds(diagram), width, height, MIN_ZOOM, 1, MARGINS)
}

/** A line that ends on a box, and not at one of its points, goes there, too. It then follows the places of the boxes. */
function connectToBody(drawing: Drawing, event: MouseEvent | TouchEvent, state: FinalConnectionState): void {
  // A valid end at a connection point has already gone through `onConnect`; going on here would
  // draw a second line.
  if (state.isValid || !state.fromNode) return
  // When a finger is lifted, `touches` no longer lists it, and only `changedTouches` still knows
  // its place.
  const { clientX, clientY } = 'changedTouches' in event ? event.changedTouches[0]! : event
  const target = findBoxId(document.elementFromPoint(clientX, clientY)) ?? ''
  const ends = { source: state.fromNode.id, target }
  // React Flow asks `isValidConnection` only about connection points. For the body of a box, the
  // same rule has to be asked here.
  if (drawing.canConnect(ends)) drawing.connect(ends)
}

function nameFile(title: string, extension: string): string {
  // Each run of spaces, control characters and signs that file names can't hold becomes one space:
  // `Q1: Plan/Draft` turns into `Q1 Plan Draft`. The cut comes before the extension is added, so a
  // long title can't lose it. A title of nothing but such signs falls back to `flowboard`.
  const name = title
    .replaceAll(/[\s\\/:*?"<>|\p{Cc}]+/gu, ' ')
    .trim()
    .slice(0, 80)
  return `${name || 'flowboard'}.${extension}`
}

/**
 * Runs with each render of `Canvas`, so the texts are those of the language in use at that time.
 */
function ariaLabels() {
  const { t } = i18n
  return {
    'node.a11yDescription.default': t('flowboard.boxHint'),
    'node.a11yDescription.keyboardDisabled': t('flowboard.boxHint'),
    'edge.a11yDescription.default': t('flowboard.connectionHint'),
    'minimap.ariaLabel': t('flowboard.overview'),
  }
}

/**
 * Lies over the whole canvas but lets the pointer through between its text and buttons, so the
 * empty board can still be moved. It needs no question before a template, as it appears only while
 * there are no boxes.
 */
function FirstSteps({ onTemplate }: { onTemplate(id: string): void }) {
  const { t } = useTranslation()
  return (
    <div className="pointer-events-none absolute inset-0 z-10 grid place-items-center p-4">
      <div className="flex max-w-80 flex-wrap justify-center gap-2 *:pointer-events-auto">
        <p className="w-full text-center text-muted">{t('flowboard.beginWith')}</p>
        {TEMPLATES.map(({ id, label }) => (
          <Button key={id} variant="secondary" onClick={() => onTemplate(id)}>
            <Icon icon={LayoutTemplate} />
            {t(label)}
          </Button>
        ))}
      </div>
    </div>
  )
}

/** Opens beside the drawing, which stays in sight. */
function FoldedInspector(props: FlowboardInspectorProps) {
  const { t } = useTranslation()
  // Kept here so that the button inside can close the popover, besides a click outside or Escape.
  const [isOpen, setOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton
          icon={SlidersHorizontal}
          label={t('flowboard.properties')}
          className="size-[calc(var(--ad-control)+6px)] border border-border bg-raised shadow-float"
        />
      </PopoverTrigger>
      <PopoverContent
        aria-label={t('flowboard.properties')}
        align="end"
        // A keyboard on the screen would cover the sheet.
        onOpenAutoFocus={(event) => isTouch() && event.preventDefault()}
        className="max-h-(--radix-popper-available-height) w-66"
      >
        <FlowboardInspector {...props} />
        <IconButton
          icon={X}
          size="sm"
          label={t('flowboard.closeDialog')}
          className="absolute top-2 right-2"
          onClick={() => setOpen(false)}
        />
      </PopoverContent>
    </Popover>
  )
}

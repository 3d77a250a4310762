/*
 * Draws the tools of the canvas and reports what is chosen through callbacks; mode and history are
 * owned by the parent and come in as props. Without the right to write, what remains is zooming,
 * fitting, exporting and the shortcuts. Two actions take a detour: importing clicks a hidden file
 * input, and adding a box holds back the start of its label until the menu has closed.
 */
import { FLOWBOARD_SHAPE_ORDER } from '@loomdesk/ipc/constants/flowboard'
import {
  Circle,
  Cloud,
  Diamond,
  Download,
  Ellipsis,
  FileText,
  Hand,
  Hexagon,
  ImageDown,
  Keyboard,
  type LucideIcon,
  Maximize,
  MousePointer2,
  Percent,
  Plus,
  Redo2,
  Square,
  Type,
  Undo2,
  Upload,
  ZoomIn,
  ZoomOut,
} from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
} from '../ui/index.ts'
import type { Shape } from './drawing.ts'
import { MODIFIER } from './ShortcutsDialog.tsx'

/**
 * Exactly one of the two is active, which the pressed state of the two mode buttons shows.
 */
export type CanvasMode = 'select' | 'pan'

export interface FlowboardToolbarProps {
  mode: CanvasMode
  /**
   * Called also when the mode is already active; the buttons do not toggle.
   */
  onMode(mode: CanvasMode): void
  /** Answers what begins the writing of its label. */
  onAddBox(shape: Shape): () => void
  /**
   * These only disable the buttons. The toolbar keeps no history of its own.
   */
  canUndo: boolean
  canRedo: boolean
  onUndo(): void
  onRedo(): void
  onZoomIn(): void
  onZoomOut(): void
  onActualSize(): void
  onFit(): void
  onShortcuts(): void
  onExportPicture(): void
  onExportFile(): void
  /**
   * Gets the file unread, so reading and checking it is up to the receiver. It is not called when
   * nothing was chosen.
   */
  onImport(file: File): void
  /** Whether the person may draw. */
  canWrite: boolean
  /**
   * Leaves out the button for the actual size. The zoom buttons go by the width of the window
   * instead, through their classes.
   */
  isCompact: boolean
}

/**
 * Typed as a full record, so a new shape does not compile until it has an icon. Two shapes share
 * the square and differ only by their label in the menu.
 */
const SHAPE_ICONS: Readonly<Record<Shape, LucideIcon>> = {
  rectangle: Square,
  rounded: Square,
  ellipse: Circle,
  diamond: Diamond,
  hexagon: Hexagon,
  cloud: Cloud,
  document: FileText,
  text: Type,
}

export function FlowboardToolbar(props: FlowboardToolbarProps) {
  const { mode, onMode, canUndo, canRedo, canWrite, isCompact } = props
  const { t } = useTranslation()
  // The input stays outside the menu, whose content goes away on closing, so it is still there
  // when the file dialog reports back.
  const file = useRef<HTMLInputElement>(null)
  return (
    <div
      role="toolbar"
      aria-label={t('flowboard.tools')}
      className="flex w-max items-center rounded-block border border-border bg-raised p-0.5 shadow-float"
    >
      {canWrite && (
        <>
          <IconButton
            icon={MousePointer2}
            label={t('flowboard.select')}
            aria-pressed={mode === 'select'}
            className="aria-pressed:bg-accent/16 aria-pressed:text-fg"
            onClick={() => onMode('select')}
          />
          <IconButton
            icon={Hand}
            label={t('flowboard.pan')}
            aria-pressed={mode === 'pan'}
            className="aria-pressed:bg-accent/16 aria-pressed:text-fg"
            onClick={() => onMode('pan')}
          />
          <Divider />
          <AddBoxMenu onAddBox={props.onAddBox} />
          <IconButton
            icon={Undo2}
            label={t('flowboard.undo')}
            shortcut={`${MODIFIER} Z`}
            disabled={!canUndo}
            onClick={props.onUndo}
          />
          <IconButton
            icon={Redo2}
            label={t('flowboard.redo')}
            shortcut={`${MODIFIER} ⇧ Z`}
            disabled={!canRedo}
            onClick={props.onRedo}
          />
          <Divider />
        </>
      )}
      <IconButton icon={ZoomOut} label={t('flowboard.zoomOut')} className="max-sm:hidden" onClick={props.onZoomOut} />
      <IconButton icon={ZoomIn} label={t('flowboard.zoomIn')} className="max-sm:hidden" onClick={props.onZoomIn} />
      {!isCompact && <IconButton icon={Percent} label={t('flowboard.actualSize')} onClick={props.onActualSize} />}
      <IconButton icon={Maximize} label={t('flowboard.fit')} onClick={props.onFit} />
      <Divider />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon={Ellipsis} label={t('flowboard.more')} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem icon={ImageDown} onSelect={props.onExportPicture}>
            {t('flowboard.exportPng')}
          </DropdownMenuItem>
          <DropdownMenuItem icon={Download} onSelect={props.onExportFile}>
            {t('flowboard.exportJson')}
          </DropdownMenuItem>
          {canWrite && (
            <DropdownMenuItem asks icon={Upload} onSelect={() => file.current?.click()}>
              {t('flowboard.importJson')}
            </DropdownMenuItem>
          )}
          <DropdownMenuSeparator className="pointer-coarse:hidden" />
          <DropdownMenuItem icon={Keyboard} className="pointer-coarse:hidden" onSelect={props.onShortcuts}>
            {t('flowboard.shortcuts')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <input
        ref={file}
        type="file"
        accept=".json,application/json"
        aria-label={t('flowboard.importJson')}
        className="hidden"
        onChange={({ target }) => {
          // Has to be read before the value is cleared, as clearing also empties the list of
          // files.
          const chosen = target.files?.[0]
          // The same file can be chosen again.
          target.value = ''
          // Nothing is chosen when the selection comes back empty.
          if (chosen) props.onImport(chosen)
        }}
      />
    </div>
  )
}

/**
 * Decoration only: hidden from screen readers, and from small windows to save width.
 */
const Divider = () => <span aria-hidden className="mx-1 h-4 w-px bg-border max-sm:hidden" />

/**
 * Adds a box in two steps: choosing a shape calls `onAddBox` at once, and the function it answers
 * waits in a ref until the closed menu hands over the focus.
 */
function AddBoxMenu({ onAddBox }: Pick<FlowboardToolbarProps, 'onAddBox'>) {
  const { t } = useTranslation()
  /** The menu gives the focus back when it has closed, and the new label takes it then. */
  const next = useRef<() => void>(undefined)
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon={Plus} label={t('flowboard.addBox')} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        onCloseAutoFocus={(event) => {
          // Closed without a choice: the focus returns to the button as usual.
          if (!next.current) return
          // Otherwise the button would take the focus back from the label.
          event.preventDefault()
          next.current()
          // Without this, opening the menu again and leaving it with Escape would start the
          // writing of the earlier label once more.
          next.current = undefined
        }}
      >
        {FLOWBOARD_SHAPE_ORDER.map((shape) => (
          <DropdownMenuItem
            key={shape}
            icon={SHAPE_ICONS[shape]}
            onSelect={() => {
              // Kept and not called here, because the menu is still open and would take the focus
              // away again.
              next.current = onAddBox(shape)
            }}
          >
            {t(`flowboard.shape.${shape}`)}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

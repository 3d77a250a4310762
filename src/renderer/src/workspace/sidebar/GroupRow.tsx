/*
 * Draws the sidebar line that heads a group of sessions, with its mark, name, status bullet, menu
 * and drag-and-drop handling. Groups come in three kinds: folders and sections get the menu and
 * can be dragged, while the group of kind others is a bare line that folds and unfolds. Nothing is
 * changed here: clicks, menu choices and drops all go out through the actions object, and the new
 * state comes back as props. The one piece of local state is the drop position, set while
 * something hovers over the row and cleared on leave or drop. Moving a group works by dragging or
 * through the step entries of the menu.
 */
import {
  ArrowDown,
  ArrowUp,
  Check,
  ChevronRight,
  Folder,
  FolderKanban,
  Palette,
  Pencil,
  Plus,
  SquarePen,
  Trash2,
} from 'lucide-react'
import { memo, useState, type DragEvent } from 'react'
import {
  cn,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  Icon,
  IconButton,
  ListRow,
} from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { usePermissions } from '../../components/account/index.ts'
import { isItemDrag, readDraggedItem } from './itemDrag.ts'
import { SECTION_COLORS } from './sectionColors.ts'
import { SidebarLine } from '../../components/ui/SidebarLine.tsx'
import { sessionsIn, type SidebarGroup } from './sidebarRows.ts'
import { mostPressing } from '../../components/sessions/sidebarStatus.ts'
import { StatusBullet } from '../../components/sessions/StatusBullet.tsx'

/** What can be done with a group. Each gets the group itself. */
export interface GroupActions {
  toggle(key: string): void
  /**
   * The row and its menu pass group.folder.path here, and to newProject as well, so both are
   * offered for groups of kind folder alone.
   */
  newSession(folder: string): void
  newProject(folder: string): void
  edit(group: SidebarGroup): void
  setColor(group: SidebarGroup, color: string): void
  remove(group: SidebarGroup): void
  /** One place up or down. */
  step(key: string, by: -1 | 1): void
  /**
   * Asked while the menu entries render. A false disables the entry for that direction.
   */
  canStep(key: string, by: -1 | 1): boolean
  /**
   * Both source and target are group keys. The position is the side of the target on which the
   * source lands, taken from the half of the row under the pointer.
   */
  move(source: string, target: string, position: 'before' | 'after'): void
  /** Takes a session or a project that was dropped on a section. */
  take(group: SidebarGroup, itemId: string): void
}

interface GroupRowProps {
  /**
   * The click handlers and the drop handler pass this object on as it was at the last render.
   */
  group: SidebarGroup
  isOpen: boolean
  isTabStop: boolean
  actions: GroupActions
}

/**
 * Has to stay lowercase, because setData lowercases the format it is given and the check on
 * dragover compares against the stored form. It also tells a dragged group apart from files or
 * text dragged in from elsewhere.
 */
const dragType = 'text/loom-drag-group'

/**
 * The comparison function at the end decides when the row is drawn again. Whatever new field the
 * line, its tooltip or its menu comes to depend on must be added to isSameLine, or the row keeps
 * showing the old value.
 */
export const GroupRow = memo(
  function GroupRow({ group, isOpen, isTabStop, actions }: GroupRowProps) {
    const { t } = useTranslation()
    // Undefined means that nothing acceptable is over the row. Before and after draw an accent
    // line at the top or bottom edge, while into tints the row itself, as a dropped item goes
    // inside the section.
    const [dropPosition, setDropPosition] = useState<'before' | 'after' | 'into'>()
    const { key, kind, color } = group
    // The group of kind others takes its name from the translations, so it follows the language
    // instead of group.name.
    const name = kind === 'others' ? t('sidebar.otherFolders') : group.name
    // An open group shows no bullet. A closed one stands in for its hidden sessions by showing the
    // most pressing status among them.
    const pressing = isOpen ? undefined : mostPressing(sessionsIn(group))

    // Built once because both returns below use it: bare for others, and wrapped in SidebarLine
    // for folders and sections.
    const line = (
      <ListRow
        aria-expanded={isOpen}
        onClick={() => actions.toggle(key)}
        className={cn(
          'gap-1 px-1 font-medium',
          'group-hover/line:pr-14 group-has-focus-visible/line:pr-14 group-has-data-[state=open]/line:pr-14 pointer-coarse:pr-22',
        )}
      >
        <Icon icon={ChevronRight} size="xs" className={cn('text-subtle transition-transform', isOpen && 'rotate-90')} />
        <GroupMark kind={kind} color={color} />
        <span className={cn('truncate', kind === 'folder' && group.folder.diskEmpty && 'text-subtle')}>{name}</span>
        {pressing && <StatusBullet status={pressing} className="ml-auto group-hover/line:hidden" />}
      </ListRow>
    )
    // Returns before any drag handler is attached, so this group can be neither dragged nor used
    // as a drop target, and it has no menu.
    if (kind === 'others') {
      return (
        <div data-row={key} className="mx-2 mt-2">
          {line}
        </div>
      )
    }
    return (
      // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the menu moves groups without a pointer
      <div
        draggable
        onDragStart={(event) => {
          // The key travels as the payload and is read back with getData on drop, where it becomes
          // the source of the move.
          event.dataTransfer.setData(dragType, key)
          event.dataTransfer.effectAllowed = 'move'
        }}
        onDragOver={(event) => {
          // While dragging over, the browser exposes the types of the payload but not its data, so
          // the decision has to rest on types alone.
          const isItem = isItemDrag(event)
          // A session or project is accepted by sections and refused by folders. Anything else
          // must carry the group type. For example, a project over a folder returns here, and so
          // does a file from the desktop over any row.
          if (isItem ? kind !== 'section' : !event.dataTransfer.types.includes(dragType)) return
          // Cancelling the event is what permits a drop. Without it the browser would never fire
          // onDrop on this row.
          event.preventDefault()
          // Runs again and again while the pointer moves, so the line jumps between the edges when
          // the pointer crosses the middle of the row. It also restores the mark after a dragleave
          // caused by moving onto a child element.
          setDropPosition(isItem ? 'into' : positionOf(event))
        }}
        onDragLeave={() => setDropPosition(undefined)}
        onDrop={(event) => {
          // No dragleave follows a drop, so the mark has to be cleared here too.
          setDropPosition(undefined)
          // The kind is not checked again: a drop arrives only where dragover was cancelled, and
          // for items that happens on sections alone.
          if (isItemDrag(event)) actions.take(group, readDraggedItem(event))
          else actions.move(event.dataTransfer.getData(dragType), key, positionOf(event))
        }}
        className={cn(
          'relative px-2 pt-2 after:absolute after:inset-x-2 after:h-0.5 after:rounded-full after:bg-accent',
          (dropPosition === undefined || dropPosition === 'into') && 'after:hidden',
          dropPosition === 'into' && '**:aria-expanded:bg-accent/15',
          dropPosition === 'before' ? 'after:top-1' : 'after:bottom-0',
        )}
      >
        <SidebarLine
          rowKey={key}
          isTabStop={isTabStop}
          describe={() => (kind === 'folder' ? describeFolder(group.folder, t('sidebar.diskEmpty')) : '')}
          name={name}
          menu={<GroupMenuItems group={group} actions={actions} />}
          actions={
            kind === 'folder' && (
              <IconButton
                icon={Plus}
                size="sm"
                label={t('sidebar.newSessionIn', { name })}
                onClick={() => actions.newSession(group.folder.path)}
              />
            )
          }
        >
          {line}
        </SidebarLine>
      </div>
    )
  },
  // Groups are made anew with every change of the list. Only what the line shows counts.
  (a, b) =>
    a.isOpen === b.isOpen && a.isTabStop === b.isTabStop && a.actions === b.actions && isSameLine(a.group, b.group),
)

/**
 * Folders are compared by reference, so a replaced folder object redraws the row even when its
 * path is the same, which also covers diskEmpty. Sessions count solely through their most pressing
 * status: one that changes without altering that result causes no redraw.
 */
function isSameLine(a: SidebarGroup, b: SidebarGroup): boolean {
  return (
    a.key === b.key &&
    a.name === b.name &&
    a.color === b.color &&
    mostPressing(sessionsIn(a)) === mostPressing(sessionsIn(b)) &&
    (a.kind !== 'folder' || (b.kind === 'folder' && a.folder === b.folder))
  )
}

/**
 * A section gets a dot filled with its color, anything else a folder icon. On the icon the inline
 * color wins over the text-subtle class, which shows through when no color is set.
 */
function GroupMark({ kind, color }: Pick<SidebarGroup, 'kind' | 'color'>) {
  if (kind === 'section') {
    return <span className="mr-2 ml-1 size-2 shrink-0 rounded-full" style={{ background: color }} />
  }
  return (
    <span style={{ color }} className="mr-1 flex text-subtle">
      <Icon icon={Folder} />
    </span>
  )
}

function GroupMenuItems({ group, actions }: Pick<GroupRowProps, 'group' | 'actions'>) {
  const { t } = useTranslation()
  // Whatever is not a folder is treated as a section below. That holds because GroupRow returns
  // before building a menu for others. TypeScript also narrows group through this constant, which
  // makes group.folder reachable.
  const isFolder = group.kind === 'folder'
  // Governs the entry for a new project alone; the other entries do not depend on it.
  const mayCreateProjects = usePermissions().includes('project:refine')
  return (
    <>
      {isFolder && (
        <DropdownMenuItem icon={SquarePen} onSelect={() => actions.newSession(group.folder.path)}>
          {t('command.newSession')}
        </DropdownMenuItem>
      )}
      {isFolder && mayCreateProjects && (
        <DropdownMenuItem asks icon={FolderKanban} onSelect={() => actions.newProject(group.folder.path)}>
          {t('project.new')}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem asks icon={Pencil} onSelect={() => actions.edit(group)}>
        {isFolder ? t('sidebar.editFolder') : t('sidebar.renameSection')}
      </DropdownMenuItem>
      {!isFolder && (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger icon={Palette}>{t('sidebar.folderColor')}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            {SECTION_COLORS.map(({ id, value, nameKey }) => (
              <DropdownMenuItem key={id} onSelect={() => actions.setColor(group, value)}>
                <span className="flex items-center gap-2">
                  <span className="size-3 rounded-full border border-fg/20" style={{ background: value }} />
                  <span className="flex-1">{t(nameKey)}</span>
                  {value === group.color && <Icon icon={Check} label={t('sidebar.chosen')} />}
                </span>
              </DropdownMenuItem>
            ))}
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      <DropdownMenuItem
        icon={ArrowUp}
        disabled={!actions.canStep(group.key, -1)}
        onSelect={() => actions.step(group.key, -1)}
      >
        {t('sidebar.moveUp')}
      </DropdownMenuItem>
      <DropdownMenuItem
        icon={ArrowDown}
        disabled={!actions.canStep(group.key, 1)}
        onSelect={() => actions.step(group.key, 1)}
      >
        {t('sidebar.moveDown')}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem icon={Trash2} danger onSelect={() => actions.remove(group)}>
        {isFolder ? t('sidebar.removeFolder') : t('sidebar.removeSection')}
      </DropdownMenuItem>
    </>
  )
}

/**
 * Both values are relative to the viewport, so scrolling does not matter. With top 100 and height
 * 30 the middle is 115: a pointer at 114 gives before, one at 115 gives after. React sets
 * currentTarget only while the handler runs, so this must be called synchronously.
 */
function positionOf({ currentTarget, clientY }: DragEvent): 'before' | 'after' {
  const { top, height } = currentTarget.getBoundingClientRect()
  return clientY < top + height / 2 ? 'before' : 'after'
}

/**
 * Gives the path, followed by the note on a second line when diskEmpty is set. The caller passes
 * the note already translated, as this function has no access to the hook.
 */
function describeFolder({ path, diskEmpty }: { path: string; diskEmpty: boolean }, emptyNote: string): string {
  return diskEmpty ? `${path}\n${emptyNote}` : path
}

/*
 * Draws one line of the shelf for either an artifact or a document, with its icon, name, time and
 * menu. The parent decides what opening and filing mean; deleting goes to the artifact actions or
 * the document actions, depending on what the item holds. Whether onFile is given controls both
 * ways of filing, the submenu and the drag. The key that a drag starts with is what a group
 * heading reads back when the line is dropped on it.
 */
import type { ArtifactCategory } from '@loomdesk/ipc/areas/artifacts'
import { FolderPlus, Newspaper, Tag, Trash2 } from 'lucide-react'
import { temporaryFile } from '../../../../shared/documents/temporaryFile.ts'
import { formatEnd, formatWhen } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import type { DocumentActions } from '../documents/documentActions.ts'
import { documentIcon } from '../documents/documentKind.ts'
import {
  cn,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  Icon,
  ListRow,
} from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { SidebarLine } from '../ui/SidebarLine.tsx'
import type { ArtifactActions } from './artifactActions.ts'
import { startShelfDrag } from './shelfDrag.ts'
import { type ShelfItem, TEMPORARY_GROUP } from './shelf.ts'

interface ShelfLineProps {
  /**
   * Holds an artifact or a document. The menu looks for the artifact first when it deletes,
   * whereas the icon looks for the document first.
   */
  item: ShelfItem
  isTabStop: boolean
  /** It stands below the name of its group. */
  isGrouped: boolean
  /**
   * Offered as choices in the filing submenu, in the order given.
   */
  categories: readonly ArtifactCategory[]
  actions: ArtifactActions
  documents: DocumentActions
  onOpen(): void
  /** Absent where it cannot be filed. */
  onFile: ((group: string) => void) | undefined
  /**
   * Starts filing into a group yet to be made. It is reachable only from the submenu, so it has no
   * effect on a line without onFile.
   */
  onFileInNew(): void
}

/** An artifact or a document. */
export function ShelfLine(props: ShelfLineProps) {
  const { item, isTabStop, isGrouped, categories, actions, documents, onOpen, onFile, onFileInNew } = props
  const { t } = useTranslation()
  const { key, artifact, document } = item
  // The same converted name goes to the sidebar line and to the visible text, so both show hidden
  // characters alike.
  const name = showHiddenCharacters(item.name)
  // Stays undefined unless the document's path is that of a temporary file. The description below
  // relies on that to choose between an end time and a path.
  const expiresAt = document && temporaryFile(document.path)?.expiresAt
  // Without onFile the submenu is left out, the separator becomes the first child and its class
  // hides it, so the menu does not open with a stray rule.
  const menu = (
    <>
      {onFile && (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger icon={Tag}>{t('artifacts.moveToGroup')}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <DropdownMenuRadioGroup value={item.group} onValueChange={onFile}>
              {categories.map((category) => (
                <DropdownMenuRadioItem key={category.id} value={category.id}>
                  {category.name}
                </DropdownMenuRadioItem>
              ))}
              <DropdownMenuRadioItem value="">{t('deliverables.ungrouped')}</DropdownMenuRadioItem>
            </DropdownMenuRadioGroup>
            <DropdownMenuSeparator />
            <DropdownMenuItem asks icon={FolderPlus} onSelect={onFileInNew}>
              {t('deliverables.newGroup')}
            </DropdownMenuItem>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      <DropdownMenuSeparator className="first:hidden" />
      <DropdownMenuItem
        danger
        icon={Trash2}
        onSelect={() => (artifact ? actions.remove(artifact) : documents.remove(document))}
      >
        {t('documents.delete')}
      </DropdownMenuItem>
    </>
  )
  // Dragging is bound only where onFile exists. The time of the last change is left out in the
  // temporary group, where the description can give the end instead.
  return (
    <SidebarLine
      rowKey={key}
      isTabStop={isTabStop}
      name={name}
      describe={() => {
        // The end time comes before the path: a temporary document is described by how long it
        // stays, even if its path differs from its name.
        if (expiresAt !== undefined) return t('documents.until', { time: formatEnd(expiresAt) })
        // A path equal to the name would say the same twice. For "notes.md" at "notes.md" nothing
        // is added, while "plans/notes.md" is shown in full.
        return document && document.path !== document.name ? document.path : ''
      }}
      menu={menu}
      className="mx-2"
      onDragStart={onFile && ((event) => startShelfDrag(event, key))}
    >
      <ListRow
        onClick={onOpen}
        className={cn(
          'gap-2 pointer-coarse:pr-11! group-hover/line:pr-7 group-has-focus-visible/line:pr-7 group-has-data-[state=open]/line:pr-7',
          isGrouped && 'pl-6',
        )}
      >
        <Icon icon={document ? documentIcon(document) : Newspaper} className="text-subtle" />
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {item.group !== TEMPORARY_GROUP && (
          <time dateTime={item.modifiedAt} className="shrink-0 text-secondary text-subtle tabular-nums">
            {formatWhen(Date.parse(item.modifiedAt))}
          </time>
        )}
      </ListRow>
    </SidebarLine>
  )
}

/*
 * Draws the header row of one changed file: a wide button with path, facts and line counts, and
 * beside it a button that opens the file. It keeps no state; whether the lines are open and which
 * row takes the keyboard focus come from the caller. Where `isOpen` is absent, the wide button
 * opens the file, since there is nothing to unfold, and the arrow turns invisible but keeps its
 * width so that the paths stay aligned. A deleted file gets an empty space of the same width in
 * place of the second button.
 */
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { ChevronDown, ChevronRight, FileText } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { ChangeCounts } from '../ui/ChangeCounts.tsx'
import { cn, Icon, IconButton } from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'

interface FileHeaderProps {
  file: ChangedFile
  /** Absent where there are no lines to show. */
  isOpen: boolean | undefined
  isLarge: boolean
  isTabStop: boolean
  onToggle(): void
  onOpenFile(): void
  className?: string
}

/** Names a changed file above its lines. */
export function FileHeader({ file, isOpen, isLarge, isTabStop, onToggle, onOpenFile, className }: FileHeaderProps) {
  const { t } = useTranslation()
  const { path, previousPath, kind, added, removed, isBinary, isInConflict } = file
  // Both buttons share this value, so the Tab key skips the whole row unless it is the tab stop.
  const tabIndex = isTabStop ? 0 : -1
  // The index after the last slash splits folder from name: `src/cart.ts` gives 4, hence `src/`
  // and `cart.ts`. Without a slash, -1 + 1 gives 0 and the folder is empty.
  const slash = path.lastIndexOf('/') + 1
  const facts = [
    kind !== 'modified' && t(`changes.kind.${kind}`, { from: previousPath }),
    isBinary && t('changes.binary'),
    isLarge && t('changes.large'),
    isInConflict && t('changes.inConflict'),
  ].filter((fact) => fact !== false && fact !== undefined)
  return (
    <div className={cn('flex items-center gap-1 border-y border-border bg-sunken pr-1', className)}>
      <button
        type="button"
        tabIndex={tabIndex}
        aria-expanded={isOpen}
        onClick={isOpen === undefined ? onOpenFile : onToggle}
        className="focus-ring flex min-h-control min-w-0 flex-1 items-center gap-2 py-1 pl-2 text-left"
      >
        <Icon
          icon={isOpen ? ChevronDown : ChevronRight}
          size="sm"
          className={cn('text-subtle', isOpen === undefined && 'invisible')}
        />
        <span className="min-w-0 flex-1">
          <span className="wrap-anywhere">
            <span className="text-muted">{showHiddenCharacters(path.slice(0, slash))}</span>
            <span className="font-medium">{showHiddenCharacters(path.slice(slash))}</span>
          </span>
          {facts.length > 0 && (
            <span className={cn('block text-secondary wrap-anywhere', isInConflict ? 'text-warning' : 'text-muted')}>
              {facts.join(' · ')}
            </span>
          )}
        </span>
        {added + removed > 0 && <ChangeCounts additions={added} deletions={removed} />}
      </button>
      {kind === 'deleted' ? (
        <span className="w-control shrink-0" />
      ) : (
        <IconButton icon={FileText} label={t('changes.openFile')} tabIndex={tabIndex} onClick={onOpenFile} />
      )}
    </div>
  )
}

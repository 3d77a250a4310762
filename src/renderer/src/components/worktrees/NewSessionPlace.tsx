/*
 * Tells whether the next session works in the folder itself or in a copy, and lets the person
 * change that and the branch a copy begins at. The choice belongs to the parent: it comes in as
 * props and each change goes out through onChange, while only the preview and the branch names are
 * read here. The controls exist twice, as buttons in a wide container and in one menu in a narrow
 * one, and container queries show one of the two.
 */
import { ChevronDown, Ellipsis, Folder, FolderGit2, GitBranch } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { focusComposer } from '../sessions/focusComposer.ts'
import { NEW_SESSION_DRAFT } from '../sessions/sessionDrafts.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  Icon,
  IconButton,
  InlineError,
} from '../ui/index.ts'
import { copyPreviewOf } from './copyPreviews.ts'

interface NewSessionPlaceProps {
  folder: string
  isCopy: boolean
  /** Where the copy is to begin. Empty for what the folder has checked out. */
  baseBranch: string
  /** The session is on its way. A large project takes a while to copy. */
  isStarting?: boolean
  /**
   * Carries only the part that changes, worktree or baseBranch, so the receiver has to merge it
   * with the rest of the choice.
   */
  onChange(choice: { worktree?: boolean; baseBranch?: string }): void
}

/** Says whether the next session works in a copy of its folder, and what that would lack. One press chooses the other. */
export function NewSessionPlace({ folder, isCopy, baseBranch, isStarting, onChange }: NewSessionPlaceProps) {
  const { t } = useTranslation()
  const { value: preview, error } = useStore(copyPreviewOf(folder))
  const { choosing, onCloseAutoFocus } = useBackToComposer()
  // Renders nothing while the preview is still on its way, and nothing for a folder whose preview
  // is null. An undefined preview with an error goes on, so that the switch stays within reach and
  // the error can be shown.
  if (!preview && (preview === null || error === null)) return null
  // After a failed reading the branch is empty and no changes are counted. The branch menu then
  // appears only if a baseBranch was chosen before.
  const { branch: current, changes } = preview ?? { branch: '', changes: 0 }
  // With main checked out, an empty baseBranch gives main and a chosen dev gives dev.
  const branch = baseBranch || current
  if (isStarting) {
    return (
      <output className="mt-1 flex min-h-control-sm items-center px-2 text-secondary text-muted">
        {isCopy && t('copy.making')}
      </output>
    )
  }
  // With 3 changes in the folder the text says that the copy goes without them; with 0 it is the
  // plain one.
  const describeCopy = () => (changes > 0 ? t('copy.newWithout', { count: changes }) : t('copy.new'))
  const place = isCopy ? describeCopy() : t('copy.inFolder')
  const switchLabel = t(isCopy ? 'copy.useFolder' : 'copy.useCopy')
  // Nothing flips here until the parent passes the new isCopy back.
  const switchPlace = () => onChange({ worktree: !isCopy })
  // False when the session works in the folder or no branch is known, which takes the branch
  // choice out of both layouts. Otherwise the same element is used in the wide and the narrow one,
  // so they cannot differ.
  const branches = isCopy && branch !== '' && (
    <DropdownMenuRadioGroup value={branch} onValueChange={choosing((baseBranch: string) => onChange({ baseBranch }))}>
      <BranchItems folder={folder} branch={branch} />
    </DropdownMenuRadioGroup>
  )
  return (
    <div className="@container text-secondary text-muted">
      <div className="flex items-center gap-1 pt-1">
        <span className="flex min-w-0 items-center gap-1.5 px-2">
          <Icon icon={isCopy ? FolderGit2 : Folder} size="sm" className="shrink-0 opacity-75" />
          <span className="text-pretty">{place}</span>
        </span>
        <div className="flex shrink-0 gap-1 @max-lg:hidden">
          {branches && <BranchMenu {...{ branch, onCloseAutoFocus }}>{branches}</BranchMenu>}
          <Button
            variant="ghost"
            size="sm"
            onClick={() => {
              // This button is in no menu, so there is no closing that could give the focus back,
              // and it has to be moved to the composer by hand.
              switchPlace()
              focusComposer(NEW_SESSION_DRAFT)
            }}
          >
            {switchLabel}
          </Button>
        </div>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton icon={Ellipsis} size="sm" label={t('workspace.more')} className="ml-auto @lg:hidden" />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
            <DropdownMenuItem icon={isCopy ? Folder : FolderGit2} onSelect={choosing(switchPlace)}>
              {switchLabel}
            </DropdownMenuItem>
            {branches && (
              <DropdownMenuSub>
                <DropdownMenuSubTrigger icon={GitBranch}>{t('copy.begins', { branch })}</DropdownMenuSubTrigger>
                <DropdownMenuSubContent>{branches}</DropdownMenuSubContent>
              </DropdownMenuSub>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      {isCopy && error !== null && <InlineError className="px-2">{error}</InlineError>}
    </div>
  )
}

interface BranchMenuProps {
  branch: string
  /**
   * Comes from the same useBackToComposer call as the choosing around the items' handler; a hook
   * call of its own here would part the two.
   */
  onCloseAutoFocus(event: Event): void
  children: ReactNode
}

/**
 * Serves the wide layout only. The visible name may be cut off, while the label for screen readers
 * holds it in full.
 */
function BranchMenu({ branch, onCloseAutoFocus, children }: BranchMenuProps) {
  const { t } = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={t('copy.begins', { branch })} className="max-w-48">
          <Icon icon={GitBranch} size="sm" className="opacity-75" />
          <span className="truncate">{branch}</span>
          <Icon icon={ChevronDown} size="xs" className="opacity-75" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent className="sm:max-w-96" onCloseAutoFocus={onCloseAutoFocus}>
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Asks for the branch names when it mounts and again for another folder.
 */
function BranchItems({ folder, branch }: { folder: string; branch: string }) {
  const [branches, setBranches] = useState<readonly string[]>([])
  useEffect(() => {
    // Without an answer, the one that was chosen is there.
    invoke('git:branchesForPath', { projectPath: folder }).then(setBranches, () => {})
  }, [folder])
  // The chosen branch goes first and is filtered from the rest, so it is there before the names
  // arrive and no key occurs twice: dev with the names main and dev gives dev, main.
  return [branch, ...branches.filter((name) => name !== branch)].map((name) => (
    <DropdownMenuRadioItem key={name} value={name}>
      {name}
    </DropdownMenuRadioItem>
  ))
}

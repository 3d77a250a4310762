import { ChevronDown, Folder, FolderGit2, GitBranch } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  Icon,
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
  onChange(choice: { worktree?: boolean; baseBranch?: string }): void
}

/** Says whether the next session works in a copy of its folder, and what that would lack. One press chooses the other. */
export function NewSessionPlace({ folder, isCopy, baseBranch, isStarting, onChange }: NewSessionPlaceProps) {
  const { t } = useTranslation()
  const { value: preview, error } = useStore(copyPreviewOf(folder))
  if (!preview && (preview === null || error === null)) return null
  const { branch: current, changes } = preview ?? { branch: '', changes: 0 }
  const branch = baseBranch || current
  if (isStarting) {
    return (
      <output className="mt-1 flex min-h-control-sm items-center px-2 text-secondary text-muted">
        {isCopy && t('copy.making')}
      </output>
    )
  }
  return (
    <div className="flex flex-wrap items-center gap-x-1 pt-1 text-secondary text-muted">
      <span className="flex min-w-0 items-center gap-1.5 px-2">
        <Icon icon={isCopy ? FolderGit2 : Folder} size="sm" className="shrink-0 opacity-75" />
        {isCopy ? (changes > 0 ? t('copy.newWithout', { count: changes }) : t('copy.new')) : t('copy.inFolder')}
      </span>
      {isCopy && branch !== '' && (
        <BranchMenu folder={folder} branch={branch} onChange={(baseBranch) => onChange({ baseBranch })} />
      )}
      <Button variant="ghost" size="sm" onClick={() => onChange({ worktree: !isCopy })}>
        {t(isCopy ? 'copy.useFolder' : 'copy.useCopy')}
      </Button>
      {isCopy && error !== null && <InlineError className="basis-full px-2">{error}</InlineError>}
    </div>
  )
}

interface BranchMenuProps {
  folder: string
  branch: string
  onChange(branch: string): void
}

function BranchMenu({ folder, branch, onChange }: BranchMenuProps) {
  const { t } = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={t('copy.begins', { branch })} className="min-w-0 shrink">
          <Icon icon={GitBranch} size="sm" className="opacity-75" />
          <span className="truncate">{branch}</span>
          <Icon icon={ChevronDown} size="xs" className="opacity-75" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent className="sm:max-w-96">
        <DropdownMenuRadioGroup value={branch} onValueChange={onChange}>
          <BranchItems folder={folder} branch={branch} />
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function BranchItems({ folder, branch }: Pick<BranchMenuProps, 'branch' | 'folder'>) {
  const [branches, setBranches] = useState<readonly string[]>([])
  useEffect(() => {
    // Without an answer, the one that was chosen is there.
    invoke('git:branchesForPath', { projectPath: folder }).then(setBranches, () => {})
  }, [folder])
  return [branch, ...branches.filter((name) => name !== branch)].map((name) => (
    <DropdownMenuRadioItem key={name} value={name}>
      {name}
    </DropdownMenuRadioItem>
  ))
}

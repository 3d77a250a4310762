/*
 * Shows one artifact as a page and offers what can be done with it. An OpenArtifact does the
 * reading and holds the look that is being tried out, and the page, the design bar and the menu
 * all work on that same object. Changes go to the main process by the channels of the viewer menu,
 * mostly with the digest of the state on the screen, and are followed by a reload or by leaving
 * the page. Which steps are offered depends on the actions that the artifact itself allows.
 */
import type { ArtifactScope, DesignScopeKind, PanelTarget } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_UI_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import {
  Ellipsis,
  FileDown,
  FileText,
  FolderInput,
  Library,
  MessageSquareReply,
  Palette,
  Pencil,
  SwatchBook,
  Trash2,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, tellFailure, useStore } from '../../store/index.ts'
import { PanelPage } from '../documents/PanelPage.tsx'
import { ShownReading } from '../documents/ShownReading.tsx'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  IconButton,
  useAttempt,
} from '../ui/index.ts'
import { designsOf } from './artifactFolder.ts'
import { DeleteArtifactDialog } from './DeleteArtifactDialog.tsx'
import { DesignBar } from './DesignBar.tsx'
import { designScopeLabel } from './designScopeLabel.ts'
import { FolderArtifactsDialog } from './FolderArtifactsDialog.tsx'
import { OpenArtifact, type ShownArtifact } from './openArtifact.ts'
import { PaperView } from './PaperView.tsx'

const { viewerMenu } = ARTIFACT_UI_ACTIONS

interface ArtifactPanelProps {
  view: ArtifactScope
  artifactId: string
  /** What it is called, until it has been read. */
  name: string
  /** Shows something else in its place. */
  onOpen(target: PanelTarget): void
  /**
   * Is also called without a click, once the artifact turns out to be gone.
   */
  onBack(): void
}

/** An artifact as the finished page that it is, with all that can be done with it from here. */
export function ArtifactPanel({ view, artifactId, name, onOpen, onBack }: ArtifactPanelProps) {
  const { t } = useTranslation()
  // Made once and bound to the view and id of the first drawing. To show another artifact, the
  // panel has to be mounted anew.
  const [open] = useState(() => new OpenArtifact(view, artifactId))
  const { value: shown, error } = useStore(open)
  const [showsDesigns, setShowsDesigns] = useState(false)
  const { isBusy: isExporting, attempt } = useAttempt()
  // Null means that there is no such artifact any more. Undefined only means not read yet, and
  // must not count, or the page would be left before the first reading is done.
  const isGone = shown === null
  // Runs as an effect, since going back changes the state of a parent, which must not happen while
  // drawing.
  useEffect(() => {
    if (isGone) onBack()
  }, [isGone, onBack])
  // False until the artifact has been read, so that no tools for editing appear too early.
  const canEdit = shown?.artifact.actions.edit ?? false
  const title = shown?.artifact.title ?? name

  const exportPdf = async (what: ShownArtifact) => {
    // A look that is only tried out is saved first, since the file is made of what is stored.
    const { digest: expectedDigest } = what.tried ? await open.apply(what) : what.artifact
    const { fileName } = await invoke(viewerMenu.exportPdf.channel, { ...open.place, expectedDigest })
    // The file has no title of its own, so its file name serves as its name too.
    onOpen({ kind: 'artifactExport', scope: view, artifactId, fileName, name: fileName })
  }
  // Nothing is offered before the reading, since each tool needs the artifact. While an export
  // runs its button is disabled, so that a second one cannot be started from it.
  const tools = shown && (
    <>
      {isExporting && <output className="text-secondary text-muted">{t('artifacts.exporting')}</output>}
      {canEdit && (
        <>
          <IconButton
            icon={Palette}
            label={t('artifacts.applyDesign')}
            aria-pressed={showsDesigns}
            className="aria-pressed:bg-fg/10 aria-pressed:text-fg"
            onClick={() => {
              setShowsDesigns(!showsDesigns)
              // Here showsDesigns still has the value from before the click, so true means that
              // the bar is being closed. A look that was tried out but not saved is then dropped,
              // and the page returns to the stored one.
              if (showsDesigns && shown.tried) void open.try(undefined)
            }}
          />
          <IconButton
            icon={FileDown}
            label={t('artifacts.exportPdf')}
            disabled={isExporting}
            onClick={() => void attempt(() => tellFailure(exportPdf(shown), t('artifacts.actionFailed')))}
          />
        </>
      )}
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon={Ellipsis} label={t('artifacts.actions')} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <ArtifactMenuItems {...{ open, shown, view, onOpen, onBack }} />
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  )
  // An error is shown only while there is no artifact to show. If a later reading fails, the page
  // that was read stays. The note for reading only and the design bar exclude each other, as both
  // depend on canEdit.
  return (
    <PanelPage title={title} onBack={onBack} tools={tools}>
      {shown && !canEdit && <ReadOnlyNote {...{ open, shown, onOpen }} />}
      {shown && canEdit && showsDesigns && <DesignBar view={view} artifact={{ open, shown }} />}
      <div className="min-h-0 flex-1">
        <ShownReading error={shown ? null : error} isRead={!!shown} onRetry={open.reload}>
          <PaperView html={shown?.html ?? ''} title={title} />
        </ShownReading>
      </div>
    </PanelPage>
  )
}

type ReadOnlyNoteProps = Pick<ArtifactPanelProps, 'onOpen'> & { open: OpenArtifact; shown: ShownArtifact }

/** Offers the step after which it can be changed. */
function ReadOnlyNote({ open, shown: { artifact }, onOpen }: ReadOnlyNoteProps) {
  const { t } = useTranslation()
  // The title and the id go along when the artifact is opened in its project, so that the new page
  // has a name before it has been read.
  const { id: artifactId, owner, title: name, digest: expectedDigest } = artifact
  // Moves the artifact into the project, then reads it again, since its owner and its allowed
  // actions may be others afterwards. If the move fails, the reload is skipped.
  const adopt = async () => {
    await invoke(viewerMenu.moveToProject.channel, { ...open.place, expectedDigest, owner: 'project' })
    await open.reload()
  }
  return (
    <div className="flex shrink-0 flex-wrap items-center justify-between gap-x-3 gap-y-1 px-3 pb-2 text-secondary text-muted">
      {t('artifacts.readOnly')}
      {owner.kind === 'project' && (
        <Button
          size="sm"
          variant="secondary"
          onClick={() => onOpen({ kind: 'artifact', scope: { projectId: owner.projectId }, artifactId, name })}
        >
          {t('artifacts.openInProject')}
        </Button>
      )}
      {artifact.actions.moveToProject && (
        <Button size="sm" variant="secondary" onClick={() => void tellFailure(adopt(), t('artifacts.actionFailed'))}>
          {t('artifacts.moveToProject')}
        </Button>
      )}
    </div>
  )
}

/**
 * Gets both the object and its present value: `open` to act and read again, `shown` for the state
 * that the menu was drawn from.
 */
interface ArtifactMenuItemsProps extends Pick<ArtifactPanelProps, 'view' | 'onOpen' | 'onBack'> {
  open: OpenArtifact
  shown: ShownArtifact
}

function ArtifactMenuItems({ open, shown, view, onOpen, onBack }: ArtifactMenuItemsProps) {
  const { t } = useTranslation()
  const { ask, openDialog } = useWorkbench()
  // Read for the scopes in which a format can be saved, and not for the designs themselves.
  const { value: designs } = useStore(designsOf(view))
  const { artifact } = shown
  const { actions, title, id: artifactId } = artifact
  // Carries the digest of the artifact as it is shown in the menu, so that a request names the
  // state that it was made for.
  const place = { ...open.place, expectedDigest: artifact.digest }
  // Every step that can fail goes through here, so all of them report under the same text. Nothing
  // waits for the result, hence the void.
  const tell = (work: Promise<unknown>) => void tellFailure(work, t('artifacts.actionFailed'))

  const rename = async () => {
    const changed = await ask({
      title: t('documents.rename', { name: title }),
      initialValue: title,
      confirmLabel: t('common.save'),
    })
    // Ends without a request when the question was cancelled, the answer is blank or the name is
    // the same. For the title “Report”, the answer “ Report ” is trimmed first and so changes
    // nothing.
    if (!changed?.trim() || changed.trim() === title) return
    await invoke(viewerMenu.rename.channel, { ...place, title: changed.trim() })
    await open.reload()
  }
  // Serves both directions: the owner chooses the channel and is sent along as well.
  const giveTo = async (owner: 'project' | 'session') => {
    const { channel } = owner === 'project' ? viewerMenu.moveToProject : viewerMenu.returnToSession
    await invoke(channel, { ...place, owner })
    // The project no longer has the artifact then.
    if (owner === 'session' && view.projectId !== undefined) onBack()
    else await open.reload()
  }
  // Asks for a name, starting from the title, and makes a design of the given scope out of the
  // look of this artifact.
  const saveFormat = async (scope: DesignScopeKind) => {
    const name = await ask({
      title: t('artifacts.saveFormatTitle'),
      label: t('artifacts.saveFormatName'),
      initialValue: title,
      confirmLabel: t('artifacts.saveFormat'),
    })
    // A cancelled question or a blank name ends it before anything is stored, even a look that is
    // being tried out.
    if (!name?.trim()) return
    // The design is made of the look that is stored with the artifact.
    if (shown.tried) await open.apply(shown)
    // Uses open.place and not `place`, whose digest is from before a possible `apply`.
    const design = await invoke(viewerMenu.saveFormat.channel, { ...open.place, name: name.trim(), scope })
    // Names the design as the answer returns it, and not as it was typed.
    pushToast({ title: t('artifacts.saveFormatDone', { name: design.name }) })
  }
  // Leaves the page only after the deletion has succeeded. If it fails, the page stays and the
  // failure is told.
  const remove = async () => {
    await invoke(viewerMenu.delete.channel, place)
    onBack()
  }
  // Until the designs have been read, 'global' is the only scope offered for saving a format.
  // Deleting goes through a dialog, and `remove` runs only when that calls onDelete. Earlier
  // exports are listed by file name, with a line above them only if there are some.
  return (
    <>
      {actions.edit && (
        <DropdownMenuItem asks icon={Pencil} onSelect={() => tell(rename())}>
          {t('documents.renameItem')}
        </DropdownMenuItem>
      )}
      {actions.moveToProject && (
        <DropdownMenuItem icon={FolderInput} onSelect={() => tell(giveTo('project'))}>
          {t('artifacts.moveToProject')}
        </DropdownMenuItem>
      )}
      {actions.returnToSession && (
        <DropdownMenuItem icon={MessageSquareReply} onSelect={() => tell(giveTo('session'))}>
          {t('artifacts.returnToSession')}
        </DropdownMenuItem>
      )}
      <DropdownMenuSub>
        <DropdownMenuSubTrigger icon={SwatchBook}>{t('artifacts.saveFormat')}</DropdownMenuSubTrigger>
        <DropdownMenuSubContent>
          {(designs?.contextScopes ?? ['global']).map((kind) => (
            <DropdownMenuItem key={kind} asks onSelect={() => tell(saveFormat(kind))}>
              {designScopeLabel(t, kind)}
            </DropdownMenuItem>
          ))}
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuItem asks icon={Library} onSelect={() => openDialog(FolderArtifactsDialog, { view, onOpen })}>
        {t('artifacts.listFolder')}
      </DropdownMenuItem>
      {artifact.exports.length > 0 && <DropdownMenuSeparator />}
      {artifact.exports.map((fileName) => (
        <DropdownMenuItem
          key={fileName}
          icon={FileText}
          onSelect={() => onOpen({ kind: 'artifactExport', scope: view, artifactId, fileName, name: fileName })}
        >
          <span className="block max-w-60 truncate">{fileName}</span>
        </DropdownMenuItem>
      ))}
      {actions.delete && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem
            danger
            icon={Trash2}
            onSelect={() => openDialog(DeleteArtifactDialog, { title, onDelete: () => tell(remove()) })}
          >
            {t('documents.delete')}
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}

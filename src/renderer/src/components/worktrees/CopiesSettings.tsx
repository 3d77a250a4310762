/*
 * Builds the settings for the copies of projects: the folder they are put in, the worktrees of one
 * project, and the clearing of unused copies. The chosen project is part of the key of both lists,
 * so a change mounts them anew and no selection passes from one project to another. Clearing takes
 * a fixed order: a look fetches a preview, the person ticks items and confirms, and their ids go
 * out with the id of that preview. After it succeeds, the preview and the worktrees are read
 * again.
 */
import type { PurgeCandidate, PurgePreview, PurgeRecovery } from '@loomdesk/ipc/areas/projectPurge'
import { useState } from 'react'
import { formatBytes, formatDay } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { FolderBrowser } from '../folders/FolderBrowser.tsx'
import { folderNameOf, useFolders } from '../folders/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, Checkbox, ConfirmModal, InlineError, Select, useAttempt } from '../ui/index.ts'
import { describeWork } from './describeWork.ts'
import { WorktreeList } from './WorktreeList.tsx'
import { worktreesOf } from './worktreesOf.ts'

/**
 * The request and the texts of the hint and the confirmation share this number, so what the person
 * reads is what is sent.
 */
const RETENTION_DAYS = 30

/** Where the copies of projects lie, and which of them can go. */
export function CopiesSettings() {
  const { t } = useTranslation()
  const { folders } = useFolders()
  const current = useSelectedSession()?.projectPath
  const [chosen, setChosen] = useState<string>()
  // A choice made here wins, then the project of the selected session, then the first folder.
  // Until a choice is made the page thus follows the selected session. With none of the three it
  // is undefined, and neither list is rendered.
  const project = chosen ?? current ?? folders[0]?.path
  // The project may be missing from the folders, so it is put in front, and the Set drops a second
  // mention: project b with the folders a and b gives b, a.
  const projects = [...new Set([...(project ? [project] : []), ...folders.map(({ path }) => path)])]
  return (
    <SectionCard title={t('purge.title')}>
      <Place />
      {projects.length > 1 && (
        <div>
          <Select
            aria-label={t('purge.project')}
            options={projects.map((path) => ({ value: path, label: folderNameOf(path) }))}
            value={project}
            onChange={(event) => setChosen(event.target.value)}
          />
        </div>
      )}
      {project !== undefined && <WorktreeList key={`list ${project}`} projectPath={project} />}
      {project !== undefined && <UnusedCopies key={`unused ${project}`} projectId={project} />}
    </SectionCard>
  )
}

function Place() {
  const { t } = useTranslation()
  // Without a root the text speaks of the usual place and the reset button is gone; the reset
  // writes null.
  const [root, setRoot] = useConfigValue('git.worktreesRoot')
  const [isBrowsing, setBrowsing] = useState(false)
  return (
    <div className="flex flex-wrap items-center gap-2">
      <p className="mr-auto min-w-0 wrap-anywhere">{root ? t('purge.place', { path: root }) : t('purge.usualPlace')}</p>
      {root && (
        <Button variant="ghost" onClick={() => setRoot(null)}>
          {t('purge.resetPlace')}
        </Button>
      )}
      <Button variant="secondary" onClick={() => setBrowsing(true)}>
        {t('purge.choosePlace')}
      </Button>
      <FolderBrowser open={isBrowsing} onOpenChange={setBrowsing} onSelect={(path) => setRoot(path)} />
    </div>
  )
}

/**
 * Looks for nothing by itself: the preview is undefined until the person presses the button, which
 * keeps the text for no findings away before the first look.
 */
function UnusedCopies({ projectId }: { projectId: string }) {
  const { t } = useTranslation()
  const [preview, setPreview] = useState<PurgePreview>()
  const [selected, setSelected] = useState<readonly string[]>([])
  const [isAsking, setAsking] = useState(false)
  const { isBusy, error, attempt } = useAttempt()

  // Every action here goes through this, and a mere look passes one that does nothing. The preview
  // is fetched after the work, so that it shows what is left, and the selection is emptied because
  // its ids came from the former preview. When the work throws, preview and selection stay as they
  // were and attempt provides the error.
  const run = (work: () => Promise<unknown>) =>
    attempt(async () => {
      await work()
      setPreview(await invoke('project:purgePreview', { projectId }))
      await worktreesOf(projectId).reload()
      setSelected([])
    })
  // The previewId tells which preview the ids were ticked in, so the two have to be sent together.
  const apply = ({ previewId }: PurgePreview) =>
    invoke('project:purgeApply', { previewId, projectId, itemIds: [...selected], retentionDays: RETENTION_DAYS })
  // Builds a new array each time, since React takes the same array for an unchanged state.
  const toggle = (id: string, isSelected: boolean) =>
    setSelected(isSelected ? [...selected, id] : selected.filter((other) => other !== id))

  const { items = [], recoveries = [] } = preview ?? {}
  // Turns ids into items, whose count and bytes the confirmation names. An id that the present
  // preview lacks is passed over, and with no item left the button for clearing is disabled.
  const chosen = items.filter(({ id }) => selected.includes(id))
  return (
    <div className="flex flex-col gap-3">
      <p className="text-pretty text-muted">{t('purge.hint', { count: RETENTION_DAYS })}</p>
      {items.map((item) => (
        <Candidate
          key={item.id}
          item={item}
          isSelected={selected.includes(item.id)}
          onChange={(isSelected) => toggle(item.id, isSelected)}
        />
      ))}
      {preview && items.length === 0 && <p>{t('purge.none')}</p>}
      {recoveries.map((recovery) => (
        <Recovery
          key={recovery.operationId}
          recovery={recovery}
          isBusy={isBusy}
          onRestore={() => void run(() => invoke('project:purgeRestore', { operationId: recovery.operationId }))}
        />
      ))}
      {error !== undefined && <InlineError>{error}</InlineError>}
      <div className="flex flex-wrap gap-2">
        <Button variant="secondary" disabled={isBusy} onClick={() => void run(async () => {})}>
          {t(isBusy ? 'purge.looking' : 'purge.look')}
        </Button>
        {items.length > 0 && (
          <Button disabled={isBusy || chosen.length === 0} onClick={() => setAsking(true)}>
            {t('purge.clear')}
          </Button>
        )}
      </div>
      <ConfirmModal
        open={isAsking}
        onOpenChange={setAsking}
        title={t('purge.confirm', { count: chosen.length })}
        description={t('purge.confirmHint', { count: RETENTION_DAYS, size: formatBytes(sum(chosen)) })}
        confirmLabel={t('purge.clear')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => preview && void run(() => apply(preview))}
      />
    </div>
  )
}

/**
 * Gives 0 for an empty list, which happens on each render with nothing ticked, as the closed
 * confirmation gets its text too.
 */
const sum = (items: readonly PurgeCandidate[]) => items.reduce((total, { bytes }) => total + bytes, 0)

interface CandidateProps {
  item: PurgeCandidate
  isSelected: boolean
  onChange(isSelected: boolean): void
}

function Candidate({ item, isSelected, onChange }: CandidateProps) {
  const { t } = useTranslation()
  // An item marked as left gets one fixed text in place of the description of its work.
  const work = item.isLeft ? [t('purge.left')] : describeWork(item)
  return (
    <Checkbox checked={isSelected} onCheckedChange={onChange}>
      <span className="min-w-0 py-1" title={item.path}>
        <span className="block wrap-anywhere">{item.label}</span>
        <span className="block text-secondary text-muted tabular-nums">
          {[formatBytes(item.bytes), ...work].join(' · ')}
        </span>
      </span>
    </Checkbox>
  )
}

interface RecoveryProps {
  recovery: PurgeRecovery
  /**
   * True during any action of the section, not just this restore, so that a second one cannot
   * begin meanwhile.
   */
  isBusy: boolean
  onRestore(): void
}

/**
 * Shows one earlier clearing with its count, size and day of expiry. Restoring goes by the
 * operationId, which the parent has bound into onRestore.
 */
function Recovery({ recovery: { itemCount, bytes, expiresAt }, isBusy, onRestore }: RecoveryProps) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-wrap items-center justify-between gap-2">
      <p className="text-muted">
        {t('purge.cleared', { count: itemCount, size: formatBytes(bytes), date: formatDay(expiresAt) })}
      </p>
      <Button variant="secondary" size="sm" disabled={isBusy} onClick={onRestore}>
        {t('purge.restore')}
      </Button>
    </div>
  )
}

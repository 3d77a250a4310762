/*
 * Shows either the library of workflows or the editor, depending on one piece of state. The
 * library holds a row for each version; rows with the same id form one workflow, whose first row
 * is shown in full and whose others are folded below it. Both kinds of row get the same actions,
 * which lead back to the state at the top, to a run in the selected session, or to a dialog. A
 * removal publishes its answer to the shared store, from which the page is drawn again. The runs
 * of the selected session follow at the end.
 */
import type { WorkflowRow, WorkflowRunRow } from '@loomdesk/ipc/areas/workflow'
import { Play, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { formatAge, formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { OpenRow } from '../ui/OpenRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, ConfirmModal, Icon, IconButton, InlineError, Modal, Skeleton, useAttempt } from '../ui/index.ts'
import { compareSteps } from './compareSteps.ts'
import { library, useSessionRuns } from './sessionRuns.ts'
import { WorkflowEditor } from './WorkflowEditor.tsx'
import { RunButtons } from './WorkflowLine.tsx'

/** What people have written down for agents to work off, and what has become of it in the open session. */
export function WorkflowsPage() {
  // The object around the row tells two cases apart: undefined means that nothing is edited, while
  // an object without a row means that a new workflow is being written.
  const [edited, setEdited] = useState<{ row?: WorkflowRow }>()
  return (
    <div className="relative h-full overflow-y-auto [scrollbar-gutter:stable_both-edges]">
      <div className="@container mx-auto flex w-full max-w-188 flex-col gap-4 p-4 sm:py-6">
        {edited ? (
          <WorkflowEditor row={edited.row} onBack={() => setEdited(undefined)} />
        ) : (
          <Library onEdit={(row) => setEdited({ row })} />
        )}
      </div>
    </div>
  )
}

/**
 * Called without a row, onEdit begins a new workflow.
 */
function Library({ onEdit }: { onEdit(row?: WorkflowRow): void }) {
  const { t } = useTranslation()
  const { openSession } = useWorkbench()
  const session = useSelectedSession()
  const { value: rows, error } = useStore(library)
  // The row in question doubles as the open state of its dialog; undefined closes it. The same
  // goes for compared.
  const [removed, setRemoved] = useState<WorkflowRow>()
  const [compared, setCompared] = useState<{ from: WorkflowRow; to: WorkflowRow }>()
  const { isBusy, attempt } = useAttempt()
  // The error takes the page only as long as there are no rows; after that, a failed reading
  // leaves the list in place. Hooks have to stay above this return.
  if (!rows) {
    return error === null ? <Skeleton className="h-40" /> : <InlineError onRetry={library.reload}>{error}</InlineError>
  }

  // The version goes along with the id, so an older version runs as it was written and not as its
  // newest successor.
  const run = ({ id: workflowId, version }: WorkflowRow) =>
    void attempt(async () => {
      // The buttons are disabled without a session, yet the type still allows null here.
      if (!session) return
      // Opening the session hangs on this promise, so a run that could not start leaves the person
      // on this page with a message.
      const starting = invoke('workflow:run', { workflowId, version, sessionId: session.id })
      // The session shows the steps of the run.
      await tellFailure(
        starting.then(() => openSession(session.id)),
        t('workflows.notStarted'),
      )
    })
  // Running is barred while an attempt is under way, which keeps a double press from starting two
  // runs.
  const actions = { canRun: session !== null && !isBusy, onRun: run, onEdit, onRemove: setRemoved }
  // groupBy keeps the order of the rows, and the first of each group is taken for the newest. The
  // library therefore has to list the versions of a workflow from new to old: versions 3, 2 and 1
  // make 3 the main row and put 2 and 1 below it.
  const workflows = [...Map.groupBy(rows, ({ id }) => id).values()]
  return (
    <>
      {workflows.length === 0 ? (
        <p className="text-pretty text-muted">{t('workflows.none')}</p>
      ) : (
        <SectionCard title={t('workflows.library')}>
          <p className="text-pretty text-muted">
            {session ? t('workflows.runsIn', { title: session.title }) : t('workflows.needsSession')}
          </p>
          {workflows.map(([newest, ...older]) =>
            newest ? (
              <div key={newest.id} className="flex flex-col gap-2">
                <VersionRow row={newest} {...actions} />
                {older.length > 0 && (
                  <OlderVersions rows={older} {...actions} onCompare={(from) => setCompared({ from, to: newest })} />
                )}
              </div>
            ) : null,
          )}
        </SectionCard>
      )}
      <Button className="self-start" onClick={() => onEdit()}>
        <Icon icon={Plus} />
        {t('workflows.add')}
      </Button>
      {session && <Runs sessionId={session.id} title={session.title} />}
      <ConfirmModal
        open={removed !== undefined}
        onOpenChange={() => setRemoved(undefined)}
        destructive
        title={t('workflows.removeTitle', { name: removed?.name, version: removed?.version })}
        description={t('workflows.removeHint')}
        confirmLabel={t('workflows.remove')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => removed && void tellFailure(remove(removed), t('workflows.notRemoved'))}
      />
      {compared && <Comparison {...compared} onClose={() => setCompared(undefined)} />}
    </>
  )
}

async function remove({ id, version }: WorkflowRow): Promise<void> {
  // Deletes this one version; others with the same id are not named in the request. A failure is
  // left to the caller, which shows the message.
  library.publish(await invoke('workflow:delete', { id, version }))
}

/**
 * The handlers take the whole row, since it takes both id and version to name what is run or
 * removed.
 */
interface VersionActions {
  canRun: boolean
  onRun(row: WorkflowRow): void
  onEdit(row: WorkflowRow): void
  onRemove(row: WorkflowRow): void
}

/** What a workflow does, and how often it has been written. */
function VersionRow({ row, canRun, onRun, onEdit, onRemove }: VersionActions & { row: WorkflowRow }) {
  const { t } = useTranslation()
  const { name, version, lastRunAt } = row
  // The same list gives the number of steps and the summary, so the two agree for workflows with a
  // graph as well.
  const steps = listObjectives(row)
  const facts = [
    t('workflows.stepCount', { count: steps.length }),
    lastRunAt === undefined ? t('workflows.neverRun') : t('workflows.lastRun', { time: formatTime(lastRunAt) }),
  ]
  return (
    <OpenRow
      name={name}
      onOpen={() => onEdit(row)}
      actions={
        <>
          <Button size="sm" variant="secondary" className="relative" disabled={!canRun} onClick={() => onRun(row)}>
            <Icon icon={Play} size="sm" />
            {t('workflows.run')}
          </Button>
          <IconButton
            icon={Trash2}
            label={t('workflows.removeNamed', { name, version })}
            className="relative"
            onClick={() => onRemove(row)}
          />
        </>
      }
    >
      <span className="line-clamp-2 text-pretty">{steps.join(' → ')}</span>
      <span className="block truncate text-secondary text-muted">{facts.join(' · ')}</span>
    </OpenRow>
  )
}

interface OlderVersionsProps extends VersionActions {
  /**
   * All versions but the newest. The library draws this part only if there is at least one.
   */
  rows: readonly WorkflowRow[]
  /**
   * Gets the older row alone; the library adds the newest as the other side of the comparison.
   */
  onCompare(row: WorkflowRow): void
}

/** The older versions of a workflow, which something may still run. */
function OlderVersions({ rows, canRun, onRun, onEdit, onRemove, onCompare }: OlderVersionsProps) {
  const { t } = useTranslation()
  // Each workflow has its own state here, so unfolding one leaves the others folded.
  const [isOpen, setOpen] = useState(false)
  return (
    <div>
      <DisclosureButton isOpen={isOpen} onClick={() => setOpen(!isOpen)}>
        {t('workflows.older', { count: rows.length })}
      </DisclosureButton>
      {isOpen && (
        <ul className="mt-1 ml-6 flex flex-col gap-1">
          {rows.map((row) => (
            <li key={row.version} className="flex flex-wrap items-center gap-x-1">
              <span className="mr-auto text-muted tabular-nums max-sm:w-full">
                {t('workflows.version', { version: row.version })} ·{' '}
                {t('workflows.stepCount', { count: listObjectives(row).length })}
              </span>
              <Button size="sm" variant="ghost" disabled={!canRun} onClick={() => onRun(row)}>
                {t('workflows.run')}
              </Button>
              <Button size="sm" variant="ghost" onClick={() => onCompare(row)}>
                {t('workflows.compare')}
              </Button>
              <Button size="sm" variant="ghost" onClick={() => onEdit(row)}>
                {t('workflows.edit')}
              </Button>
              <IconButton
                icon={Trash2}
                label={t('workflows.removeNamed', { name: row.name, version: row.version })}
                onClick={() => onRemove(row)}
              />
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}

/** The steps of the newer version, with what it has added and left out. */
function Comparison({ from, to, onClose }: { from: WorkflowRow; to: WorkflowRow; onClose(): void }) {
  const { t } = useTranslation()
  // The older version has to come first, or added steps would read as left out. The mark compared
  // below is a minus sign and not a hyphen, and it must be the very character that compareSteps
  // gives, or left-out steps lose their line through.
  const lines = compareSteps(listObjectives(from), listObjectives(to))
  const versions = { from: from.version, to: to.version }
  return (
    <Modal open onOpenChange={onClose} title={t('workflows.compareTitle', { name: to.name, ...versions })}>
      <ul className="flex flex-col gap-1">
        {lines.map(({ mark, text }, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- two steps may read the same
          <li key={index} className="flex gap-2">
            <span className="w-3 shrink-0 font-mono text-subtle">{mark}</span>
            <span className={mark === '−' ? 'text-muted line-through' : 'wrap-anywhere'}>{text}</span>
          </li>
        ))}
      </ul>
    </Modal>
  )
}

function Runs({ sessionId, title }: { sessionId: string; title: string }) {
  const { t } = useTranslation()
  const runs = useSessionRuns(sessionId)
  // Without runs the whole card is left out, title included.
  if (runs.length === 0) return null
  return (
    <SectionCard title={t('workflows.runs', { title })}>
      {runs.map((run) => (
        <RunRow key={run.runId} run={run} />
      ))}
    </SectionCard>
  )
}

function RunRow({ run }: { run: WorkflowRunRow }) {
  const { t } = useTranslation()
  const { name, workflowVersion, status, completedStepIds, updatedAt, error } = run
  // The status becomes part of a translation key, so a new status needs its own text under
  // workflows.statuses. The age is worked out when the row is drawn.
  const facts = [
    t(`workflows.statuses.${status}`),
    t('workflows.stepsDone', { count: completedStepIds.length }),
    formatAge(updatedAt),
  ]
  // The error is shown whatever the status, for a paused run may have one too. The buttons are
  // kept to runs that can still go on.
  return (
    <div className="flex items-center gap-2">
      <div className="min-w-0 flex-1">
        <p className="truncate">
          {name} <span className="text-muted">v{workflowVersion}</span>
        </p>
        <p className="text-secondary text-muted">{facts.join(' · ')}</p>
        {error !== undefined && <p className="text-secondary wrap-anywhere text-muted">{translateEngineText(error)}</p>}
      </div>
      {(status === 'running' || status === 'paused') && <RunButtons run={run} />}
    </div>
  )
}

/** The objectives of all steps. Where there is a graph, it has the steps. */
function listObjectives({ graph, steps }: WorkflowRow): string[] {
  // Returning an empty array drops a node that is not a step, while a step counts as one item. A
  // graph of a step, another kind of node and a step thus gives two objectives, in the order of
  // the nodes and not of their connections.
  const all = graph ? graph.nodes.flatMap((node) => (node.type === 'step' ? node.step : [])) : steps
  return all.map(({ objective }) => objective)
}

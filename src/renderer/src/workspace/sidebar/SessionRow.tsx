/*
 * Draws one session as a sidebar line with an editable title, a status bullet, a context menu and
 * a drag source, and offers the menu's entries for use elsewhere. The status joins two sources,
 * the session as listed and the live run that the page follows itself; effectiveStatus settles
 * which counts, for the bullet as well as for the description. Selecting, renaming and making a
 * section are passed up to the list, and the menu's commands come from the contributions.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { Ellipsis } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import {
  cn,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  EditableTitle,
} from '../../components/ui/index.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import {
  isWaitingHumanInteraction,
  runOf,
  useLiveRun,
  workspaceStates,
  type RunRecord,
} from '../../components/sessions/index.ts'
import { CommandItems } from '../../contributions/CommandControls.tsx'
import { useSessionCommands } from '../../contributions/commands.ts'
import { startItemDrag } from './itemDrag.ts'
import { ProjectMembershipItems } from './ProjectMembershipItems.tsx'
import { SectionItems } from './SectionItems.tsx'
import { SidebarLine } from '../../components/ui/SidebarLine.tsx'
import { uiStatus, type SidebarStatus } from '../../components/sessions/sidebarStatus.ts'
import { StatusBullet } from '../../components/sessions/StatusBullet.tsx'
import type { Arrangement } from './useArrangement.ts'

interface SessionRowProps {
  session: SessionSummary
  isSelected: boolean
  isTabStop: boolean
  /** Its project's line stands above it. */
  isInProject?: boolean
  arrangement: Arrangement
  onSelect(sessionId: string): void
  onRename(session: SessionSummary, name: string): void
  /** Makes a section of the person's own, with the session in it. */
  onNewSection(sessionId: string): void
}

/**
 * memo compares the props one by one, so the row is spared a render only while the session, the
 * arrangement and the handlers keep their identity.
 */
export const SessionRow = memo(function SessionRow({
  session,
  isSelected,
  isTabStop,
  isInProject = false,
  arrangement,
  onSelect,
  onRename,
  onNewSection,
}: SessionRowProps) {
  const { t } = useTranslation()
  const { id, title } = session
  const status = useLiveRun(id, (run) => effectiveStatus(session, run))
  const menu = (
    <SessionMenuItems session={session}>
      <SectionItems id={id} arrangement={arrangement} onNewSection={onNewSection} />
    </SessionMenuItems>
  )
  // The description is passed as a function, so the run's state is read when the text is wanted
  // and not when the row renders. The status above has to be subscribed to, as the bullet must
  // follow it.
  return (
    <SidebarLine
      rowKey={id}
      isTabStop={isTabStop}
      describe={() => describeSession(session, runOf(id).getState())}
      name={title}
      menu={menu}
      onDragStart={(event) => startItemDrag(event, id, 'session')}
      className="mx-2"
    >
      <EditableTitle
        title={title}
        label={t('session.name')}
        aria-current={isSelected && 'page'}
        adornment={
          <span className="flex w-4 shrink-0 justify-center">
            <StatusBullet status={status} />
          </span>
        }
        onActivate={() => onSelect(id)}
        onRename={(name) => onRename(session, name)}
        // The name is aligned with that of the group, or indented below that of the project.
        className={cn(
          isInProject ? 'pl-14' : 'pl-5',
          'pointer-coarse:pr-11 group-hover/line:pr-7 group-has-focus-visible/line:pr-7 group-has-data-[state=open]/line:pr-7',
        )}
      />
    </SidebarLine>
  )
})

/** What can be done with a session from any menu. Other entries stand before what takes something away. */
export function SessionMenuItems({ session, children }: { session: SessionSummary; children?: ReactNode }) {
  const commands = useSessionCommands(session)
  const { t } = useTranslation()
  // Commands that take something away are kept apart to stand last, behind a separator that is
  // drawn only if there are some. The rare ones go into a submenu, which is likewise missing when
  // it would be empty.
  const dangers = commands.filter(({ danger }) => danger)
  const rare = commands.filter(({ isRare }) => isRare)
  return (
    <>
      <CommandItems commands={commands.filter(({ danger, isRare }) => !danger && !isRare)} />
      {rare.length > 0 && (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger icon={Ellipsis}>{t('workspace.more')}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <CommandItems commands={rare} />
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      <ProjectMembershipItems session={session} />
      {children}
      {dangers.length > 0 && <DropdownMenuSeparator />}
      <CommandItems commands={dangers} />
    </>
  )
}

/** What the page has heard itself counts more than the list, which may be older. */
function effectiveStatus(session: SessionSummary, run: RunRecord): SidebarStatus {
  // A question to the person wins over work: a session listed as 'waiting_approval' stays so even
  // if its run is busy. Otherwise a busy run gives 'working', whatever the list says, and a run
  // that is not busy leaves the listed status as it is.
  const listed = uiStatus(session)
  if (listed === 'waiting_approval' || isWaitingHumanInteraction(run)) return 'waiting_approval'
  return run.busy ? 'working' : listed
}

/** What is to be said of the session besides its name. */
function describeSession(session: SessionSummary, run: RunRecord): string {
  // Taken from i18n and not from the hook, because this runs from a callback outside of rendering,
  // where hooks cannot be called.
  const { t } = i18n
  const { recovery } = session
  const workspaceState = workspaceStates.get(session.id)
  // Parts that do not apply come out as false, undefined or an empty string and are filtered away
  // before joining, so no stray separators appear. A session with just a branch 'main' gives
  // 'main', and one with nothing to tell gives an empty string.
  return [
    session.branch,
    session.worktreePath !== undefined && t('copy.session'),
    workspaceState === 'dirty' && t('sidebar.workspaceDirty'),
    workspaceState === 'unavailable' && t('sidebar.workspaceUnavailable'),
    effectiveStatus(session, run) === 'waiting_approval' && t('sidebar.status.waiting_approval'),
    recovery?.status === 'paused' && session.state !== 'running' && t('sidebar.recoveryPending'),
    recovery?.status === 'resuming' && t('sidebar.recoveryResuming'),
    run.activity?.toolName,
    run.queued.length > 0 && t('sidebar.queued', { count: run.queued.length }),
  ]
    .filter(Boolean)
    .join(' · ')
}

import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Checkbox } from '../ui/index.ts'
import { deletedWorkOf } from './copyWork.ts'
import { describeWork } from './describeWork.ts'

interface CopyOfDeletedProps {
  /** All that are deleted. */
  sessions: readonly SessionSummary[]
  isRemoved: boolean
  onChange(isRemoved: boolean): void
}

/** Asks whether the work in the copies of sessions goes with them. Nothing is said of copies without any. */
export function CopyOfDeleted({ sessions, ...choice }: CopyOfDeletedProps) {
  const ids = sessions.flatMap(({ id, worktreePath }) => (worktreePath === undefined ? [] : [id]))
  return ids.length === 0 ? null : <WorkOfDeleted ids={ids.join(',')} {...choice} />
}

function WorkOfDeleted({ ids, isRemoved, onChange }: Omit<CopyOfDeletedProps, 'sessions'> & { ids: string }) {
  const { t } = useTranslation()
  const { value: work } = useStore(deletedWorkOf(ids))
  if (!work || work.copies === 0) return null
  return (
    <Checkbox checked={isRemoved} onCheckedChange={onChange}>
      {t('copy.deleteToo', { count: work.copies, work: describeWork(work).join(', ') })}
    </Checkbox>
  )
}

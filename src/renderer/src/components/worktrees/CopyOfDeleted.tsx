import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Checkbox } from '../ui/index.ts'
import { copyWorkOf } from './copyWork.ts'
import { describeWork } from './describeWork.ts'

interface CopyOfDeletedProps {
  session: SessionSummary
  isRemoved: boolean
  onChange(isRemoved: boolean): void
}

/** Asks whether the work in the copy of a session goes with it. Nothing is said of a copy without any. */
export function CopyOfDeleted({ session, isRemoved, onChange }: CopyOfDeletedProps) {
  const { t } = useTranslation()
  const { value: work } = useStore(copyWorkOf(session.id))
  const parts = work ? describeWork(work) : []
  if (parts.length === 0) return null
  return (
    <Checkbox checked={isRemoved} onCheckedChange={onChange}>
      {t('copy.deleteToo', { work: parts.join(', ') })}
    </Checkbox>
  )
}

import { memo, useLayoutEffect, useState } from 'react'
import { isWork } from '../../../../shared/plans/planGraph.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Store, useStore } from '../../store/index.ts'
import { isEqual } from '../../store/isEqual.ts'
import { PlanMilestone, PlanTask, type PlanLine, type TaskActions } from './PlanTask.tsx'

export type Lines = Store<ReadonlyMap<string, PlanLine>>

interface TaskLinesProps {
  /** The ids of the lines, one below the other. */
  order: string
  lines: Lines
  actions: TaskActions
}

/** Each line follows its own task. The list is only drawn again when it has another order. */
export function TaskLines({ order, lines, actions }: TaskLinesProps) {
  const { t } = useTranslation()
  return (
    <ul aria-label={t('planPanel.tab')}>
      {order.split('\n').map((id) => (
        <Line key={id} id={id} lines={lines} actions={actions} />
      ))}
    </ul>
  )
}

const Line = memo(function Line({ id, lines, actions }: Omit<TaskLinesProps, 'order'> & { id: string }) {
  const line = useStore(lines, (byId) => byId.get(id))
  // The list may render before the line of a new task is there.
  if (!line) return null
  return isWork(line.item) ? <PlanTask line={line} actions={actions} /> : <PlanMilestone {...line} />
})

/** Follows the lines, where each that has not changed is the same as before. */
export function useLines(current: readonly PlanLine[]): Lines {
  const [lines] = useState<Lines>(() => new Store(indexLines(current)))
  useLayoutEffect(() => {
    const known = lines.getState()
    const kept = current.map((line) => {
      const before = known.get(line.item.id)
      return before && isEqual(before, line) ? before : line
    })
    lines.set(indexLines(kept))
  }, [lines, current])
  return lines
}

function indexLines(lines: readonly PlanLine[]): ReadonlyMap<string, PlanLine> {
  return new Map(lines.map((line) => [line.item.id, line]))
}

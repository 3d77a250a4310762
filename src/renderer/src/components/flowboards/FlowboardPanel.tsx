/*
 * Shows one board with its loading, failure and decision states. The store behind `flowboardOf`
 * supplies the diagram, and a resize observer supplies the space; the canvas is drawn only when
 * both are there. Over it lie a note about changes by the agent and a dialog that blocks the board
 * while the store has a question. The answer goes back to the same store.
 */
import type { ProjectItem } from '../../contributions/index.ts'
import { Bot } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { ReadingProblem } from '../projects/index.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { Button, Icon, Modal, Spinner } from '../ui/index.ts'
import { FlowboardCanvas } from './FlowboardCanvas.tsx'
import { flowboardOf, type OpenFlowboard } from './openFlowboard.ts'

/** Below this width there is no room for the inspector beside the drawing. */
const COMPACT_WIDTH = 840

/** A board beside its conversation. */
export function FlowboardPanel({ projectId, id }: Omit<ProjectItem, 'kind'>) {
  const { t } = useTranslation()
  const board = flowboardOf(projectId, id)
  // An error replaces the board only while there is no diagram. Once one is loaded, the canvas
  // stays in view even if an error is set.
  const { diagram, error, isChangedByAgent } = useStore(board)
  const canWrite = useCanWrite()
  const frame = useRef<HTMLDivElement>(null)
  // Undefined until the first measurement, during which the spinner stays. Later the width decides
  // the layout: 839 is compact, 840 is not.
  const [size, setSize] = useState<{ width: number; height: number }>()
  // The frame is rendered in every state, also while loading, so the ref is set when this runs and
  // observing once is enough.
  useLayoutEffect(() => {
    // Only one element is observed, so the first entry is the frame.
    const sizes = new ResizeObserver(([entry]) => setSize(entry!.contentRect))
    sizes.observe(frame.current!)
    return () => sizes.disconnect()
  }, [])
  return (
    <div ref={frame} className="relative size-full min-h-0 overflow-hidden">
      {error && !diagram && <ReadingProblem error={error} onRetry={async () => board.reload()} />}
      {!error && (!diagram || !size) && (
        <div className="grid size-full place-items-center">
          <Spinner />
        </div>
      )}
      {diagram && size && (
        <FlowboardCanvas key={id} {...{ board, canWrite, size }} isCompact={size.width < COMPACT_WIDTH} />
      )}
      {isChangedByAgent && (
        <output className="pointer-events-none absolute bottom-2 left-2 z-10 flex items-center gap-1.5 rounded-control bg-raised px-2 py-1 text-secondary text-muted">
          <Icon icon={Bot} size="sm" />
          {t('flowboard.changedByAgent')}
        </output>
      )}
      <BoardQuestion board={board} />
    </div>
  )
}

/** What the person has to decide about the board. Nothing more is saved until then. */
function BoardQuestion({ board }: { board: OpenFlowboard }) {
  const { t } = useTranslation()
  // The selector limits this to the question, so other changes of the board do not render the
  // dialog.
  const question = useStore(board, (state) => state.question)
  const [isBusy, setBusy] = useState(false)
  // Must stay below the hooks, which have to run in the same order whether there is a question or
  // not.
  if (!question) return null
  // Both buttons are disabled while an answer is under way, so a second click cannot send the
  // other choice. `finally` enables them again after a failure too, so that the person can retry.
  const answer = async (prefer: 'mine' | 'theirs') => {
    setBusy(true)
    await board.answer(prefer).finally(() => setBusy(false))
  }
  // Picks the title only. The text below goes by whether the question has a list of conflicts,
  // since only then is there a number to name.
  const isConflict = question.reason === 'conflict'
  return (
    <Modal
      open
      dismissible={false}
      onOpenChange={() => {}}
      title={t(isConflict ? 'flowboard.conflictTitle' : 'flowboard.unconfirmedTitle')}
      footer={
        <>
          <Button variant="secondary" disabled={isBusy} onClick={() => void answer('theirs')}>
            {t('flowboard.loadRemote')}
          </Button>
          <Button disabled={isBusy} onClick={() => void answer('mine')}>
            {t('flowboard.keepMine')}
          </Button>
        </>
      }
    >
      <p role="alert" className="text-pretty">
        {'conflicts' in question
          ? t('flowboard.conflictText', { count: question.conflicts.length })
          : `${t(`project.error.${question.reason}`)} ${t('flowboard.unconfirmedText')}`}
      </p>
    </Modal>
  )
}

/*
 * Turns a save problem into a text and a row of buttons. The kind of the problem picks both, and
 * most buttons run a method of the document and then hand the focus back through onLeave.
 */
import type { ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, InlineError } from '../ui/index.ts'
import type { FileDocument } from './fileDocument.ts'
import type { SaveProblem } from './saveProblem.ts'

interface SaveProblemBarProps {
  document: Pick<FileDocument, 'save' | 'takeOther' | 'overwrite'>
  problem: SaveProblem
  /** Follows each way but that of closing the file. The focus belongs there again. */
  onLeave(): void
  onClose(): void
  /** Saves what was written in another file. */
  onSaveAs?: (() => void) | undefined
}

/** Says why what a person has written is not in its file, and offers the ways out. */
export function SaveProblemBar({ document, problem, onLeave, onClose, onSaveAs }: SaveProblemBarProps) {
  const { t } = useTranslation()
  // FileDocument turns a failure into a new problem instead of rejecting, so onLeave follows even
  // when the file is still not saved.
  const leaveBy = (way: () => Promise<void>) => () => void way().then(onLeave)
  // All three entries are built on each render before one is picked by kind. That is why the text
  // of "failed" checks the kind again before it reads the message.
  const { text, ways }: { text: ReactNode; ways: { label: string; run(): void }[] } = {
    changed: {
      text: t('files.changed'),
      ways: [
        { label: t('files.takeOther'), run: leaveBy(() => document.takeOther()) },
        { label: t('files.overwrite'), run: leaveBy(() => document.overwrite()) },
      ],
    },
    gone: {
      text: t('files.deleted'),
      ways: [
        { label: t('files.closeShown'), run: onClose },
        { label: t('files.saveAgain'), run: leaveBy(() => document.overwrite()) },
      ],
    },
    failed: {
      text: problem.kind === 'failed' && t('files.notSaved', { reason: problem.message }),
      ways: [{ label: t('common.retry'), run: leaveBy(() => document.save()) }],
    },
  }[problem.kind]
  // The array is new on each render, so pushing does not pile up: "changed" goes from two ways to
  // three, each time.
  if (onSaveAs) ways.push({ label: t('files.saveAs'), run: onSaveAs })
  return (
    <InlineError
      className="shrink-0 border-t border-border bg-surface px-3 py-2"
      action={
        <div className="flex flex-wrap gap-2">
          {ways.map(({ label, run }) => (
            <Button key={label} size="sm" variant="secondary" onClick={run}>
              {label}
            </Button>
          ))}
        </div>
      }
    >
      {text}
    </InlineError>
  )
}

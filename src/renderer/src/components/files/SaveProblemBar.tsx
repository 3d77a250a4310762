import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, InlineError } from '../ui/index.ts'
import { closeFile } from './closeFile.ts'
import type { SaveProblem } from './fileDocument.ts'
import { documentOf } from './fileDocuments.ts'
import { focusFile } from './focusFile.ts'

interface SaveProblemBarProps {
  sessionId: string
  path: string
  problem: SaveProblem
}

/** Says why a text is not in its file, and offers the ways out. */
export function SaveProblemBar({ sessionId, path, problem }: SaveProblemBarProps) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const document = documentOf(sessionId, path)
  const leaveBy = (way: () => Promise<void>) => () => void way().then(() => focusFile(sessionId, path))
  const { text, ways } = {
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
        { label: t('files.closeShown'), run: () => closeFile(workbench, sessionId, path) },
        { label: t('files.saveAgain'), run: leaveBy(() => document.overwrite()) },
      ],
    },
    failed: {
      text: problem.kind === 'failed' && t('files.notSaved', { reason: problem.message }),
      ways: [{ label: t('common.retry'), run: leaveBy(() => document.save()) }],
    },
  }[problem.kind]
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

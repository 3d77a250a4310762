/*
 * Requests the text of each given hook when the dialog mounts, shows it in full, and on approval
 * sends back the checksum that came with that text. Approval is thereby tied to what was on the
 * screen, and its button stays disabled until all texts have arrived. Texts and checksums are
 * matched to `hooks` by position, so the order must stay the same while the dialog is open.
 */
import type { HookSource, HookText } from '@loomdesk/ipc/areas/hook'
import { formatError } from '@loomdesk/engine-shared/browser'
import { useEffect, useState } from 'react'
import type { ComposerPlace, DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { answerButtons } from '../ui/useAnswer.ts'
import { Button, InlineError, Modal, ScrollArea, Skeleton, useAttempt } from '../ui/index.ts'

interface HooksDialogProps extends DialogProps {
  place: ComposerPlace
  hooks: readonly HookSource[]
  /** The person has looked, and does not want them. */
  onDecline?(): void
}

/** Shows the whole of what a project wants to run, and lets the person decide about what they see. */
export function HooksDialog({ place, hooks, onDecline, onClose }: HooksDialogProps) {
  const { t } = useTranslation()
  // The initializer runs on mount and not on later renders, so a render does not send the requests
  // again. Keeping the promises in state also gives the effect below a stable dependency.
  const [texts] = useState(() => hooks.map(({ path }) => invoke('hook:read', { ...place, path })))
  const [read, setRead] = useState<readonly HookText[]>()
  const [readError, setReadError] = useState<string>()
  useEffect(() => {
    // `Promise.all` keeps the order of `hooks` and rejects at the first failure: with three hooks,
    // one that cannot be read leaves `read` undefined, so no text is shown and approval stays
    // disabled.
    Promise.all(texts).then(setRead, (error: unknown) => setReadError(formatError(error)))
  }, [texts])
  const { isBusy, error, attempt } = useAttempt()
  const count = hooks.length
  const allow = async () => {
    for (const [index, { path }] of hooks.entries()) {
      // Comes from the reading and not from the `hooks` prop, whose checksum may be older than the
      // text shown.
      const sha256 = read?.[index]?.sha256 ?? ''
      // Each is stored before the next, so that one that has changed meanwhile stops here.
      // oxlint-disable-next-line no-await-in-loop
      await invoke('hook:trust', { ...place, path, sha256, trusted: true })
    }
    // Reached only when all were stored. If the second of two is refused, the first stays trusted
    // and the dialog stays open.
    onClose()
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('hooks.dialogTitle', { count })}
      description={t('hooks.dialogHint')}
      className="max-w-180"
      footer={
        <div className="flex flex-wrap justify-end gap-2" {...answerButtons}>
          <Button
            variant="secondary"
            onClick={() => {
              // Only this button counts as declining; closing the dialog in another way calls
              // `onClose` alone.
              onDecline?.()
              onClose()
            }}
          >
            {t('hooks.dismiss')}
          </Button>
          <Button disabled={!read || isBusy} onClick={() => void attempt(allow)}>
            {t('hooks.allow', { count })}
          </Button>
        </div>
      }
    >
      <div className="flex flex-col gap-4">
        {hooks.map(({ path, event }, index) => (
          <section key={path}>
            <h3 className="font-mono text-code wrap-anywhere">{showHiddenCharacters(path)}</h3>
            <p className="text-secondary text-muted">{t(`hooks.events.${event}`)}</p>
            {read ? (
              <ScrollArea
                aria-label={path}
                className="mt-2 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken"
              >
                <pre className="px-3 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap">
                  {showHiddenCharacters(read[index]?.text ?? '')}
                </pre>
              </ScrollArea>
            ) : (
              readError === undefined && <Skeleton className="mt-2 h-16" />
            )}
          </section>
        ))}
        {readError !== undefined && <InlineError>{t('hooks.readFailed', { error: readError })}</InlineError>}
        {error !== undefined && <InlineError>{error}</InlineError>}
      </div>
    </Modal>
  )
}

/*
 * Draws the files of a message as a row of chips, with an error and a retry button above it when
 * the recovery failed. Attached files and uploads under way both end in `Chip`, which knows
 * nothing of either; `UploadChip` turns the state of an upload into its text, progress bar and
 * buttons. Nothing is kept here: each button calls back with an id, and the owner passes new
 * lists.
 */
import { FileText, RotateCw, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { formatBytes } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import type { PendingUpload } from '../attachments/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { Button, cn, Icon, IconButton, InlineError, Progress } from '../ui/index.ts'

interface FileStripProps {
  /**
   * Attached files are known by `id`, pending ones by `clientId`; the callbacks below follow the
   * same split.
   */
  attached: readonly { id: string; name: string; sizeBytes: number }[]
  pending: readonly PendingUpload[]
  /** What an earlier page had left could not be taken up. */
  recoveryError: string | null
  /** Absent while nothing can be changed. */
  onRemove?(id: string): void
  onCancel(clientId: string): void
  onRetry(clientId: string): void
  onRecover(): void
}

/** The files of the next message, those first that are there already. */
export function FileStrip({
  attached,
  pending,
  recoveryError,
  onRemove,
  onCancel,
  onRetry,
  onRecover,
}: FileStripProps) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-col gap-2 px-3 pt-3">
      {recoveryError && (
        <div className="flex items-start gap-2">
          <InlineError>{t('composer.recoveryFailed', { error: recoveryError })}</InlineError>
          <Button size="sm" variant="secondary" onClick={onRecover}>
            {t('composer.retryFile')}
          </Button>
        </div>
      )}
      <ul aria-label={t('composer.attachments')} className="flex flex-wrap gap-2 empty:hidden">
        {attached.map(({ id, sizeBytes, ...file }) => {
          // Only the shown name is changed. Removal goes by `id`, so it does not depend on how the
          // name is written.
          const name = showHiddenCharacters(file.name)
          return (
            <Chip key={id} name={name} fact={formatBytes(sizeBytes)}>
              {onRemove && (
                <IconButton
                  icon={X}
                  size="sm"
                  label={t('composer.removeFile', { name })}
                  onClick={() => onRemove(id)}
                />
              )}
            </Chip>
          )
        })}
        {pending.map((upload) => (
          <UploadChip
            key={upload.clientId}
            upload={upload}
            onCancel={() => onCancel(upload.clientId)}
            onRetry={() => onRetry(upload.clientId)}
          />
        ))}
      </ul>
    </div>
  )
}

/**
 * An upload has three looks. Cancelling wins over an error in the text, and an error replaces the
 * percentage and takes the bar away. The retry button is there only with an error, while the
 * cancel button stays throughout and is merely disabled during cancelling.
 */
function UploadChip({ upload, onCancel, onRetry }: { upload: PendingUpload; onCancel(): void; onRetry(): void }) {
  const { t } = useTranslation()
  const { sizeBytes, sentBytes, error, cancelling } = upload
  const name = showHiddenCharacters(upload.name)
  // An empty file counts as complete, because 0 / 0 would show as `NaN %`. Otherwise 14 of 40
  // bytes give 35.
  const percent = sizeBytes > 0 ? Math.round((sentBytes / sizeBytes) * 100) : 100
  return (
    <Chip
      name={name}
      fact={cancelling ? t('composer.cancellingFile') : (error ?? `${percent} %`)}
      className={cn(error && 'border-error/40')}
      progress={
        !error && <Progress value={sentBytes} total={sizeBytes} label={t('composer.uploadingFile', { name })} />
      }
    >
      {error && <IconButton icon={RotateCw} size="sm" label={t('composer.retryFile')} onClick={onRetry} />}
      <IconButton
        icon={X}
        size="sm"
        label={t('composer.cancelFile', { name })}
        disabled={cancelling}
        onClick={onCancel}
      />
    </Chip>
  )
}

interface ChipProps {
  name: string
  fact: string
  /**
   * May also be `false`, which draws no bar.
   */
  progress?: ReactNode
  className?: string
  children: ReactNode
}

/**
 * The bar is laid over the lower edge, so a chip keeps its height when the bar goes. The name is
 * cut at a fixed width and its title still holds all of it.
 */
function Chip({ name, fact, progress, className, children }: ChipProps) {
  return (
    <li
      className={cn(
        'relative flex max-w-full items-center gap-2 overflow-hidden rounded-block border border-border pr-0.5 pl-2',
        className,
      )}
    >
      <Icon icon={FileText} size="sm" className="text-subtle" />
      <span title={name} className="max-w-60 truncate">
        {name}
      </span>
      <span className="min-w-0 truncate text-secondary text-muted tabular-nums">{fact}</span>
      {children}
      {progress && <div className="absolute inset-x-0 bottom-0 flex *:h-0.5 *:rounded-none">{progress}</div>}
    </li>
  )
}

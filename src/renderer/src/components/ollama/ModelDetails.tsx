/*
 * Shows a dialog with the facts about one model. It combines two origins: name, size and date of
 * change come with the model from the caller, and the rest is asked of the server when the dialog
 * appears. Until the answer or an error arrives, a placeholder stands in its place.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { OllamaModel, OllamaModelDetail } from '@loomdesk/ipc/areas/ollama'
import { useEffect, useState } from 'react'
import { formatModelSize, formatDateTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { InlineError, Modal, Skeleton } from '../ui/index.ts'

interface ModelDetailsProps {
  providerId: string
  model: OllamaModel
  onClose(): void
}

/** What the server knows of a model. */
export function ModelDetails({ providerId, model, onClose }: ModelDetailsProps) {
  const { t } = useTranslation()
  const { name, sizeBytes, modifiedAt } = model
  const [detail, setDetail] = useState<OllamaModelDetail>()
  const [error, setError] = useState<string>()
  // Depends on the name and not on the model object, so a new object for the same model does not
  // ask the server again.
  useEffect(() => {
    // The failure handler is the second argument of then, so a refused request ends as text in the
    // dialog and not as an unhandled rejection.
    invoke('ollama:show', { providerId, model: name }).then(setDetail, (failure: unknown) =>
      setError(formatError(failure)),
    )
  }, [providerId, name])
  // The empty object lets the facts be computed before the answer is there. They are not rendered
  // until detail is set.
  const { details, contextLength, capabilities } = detail ?? {}
  // A falsy value hides its whole row. An empty list of capabilities joins to '' and vanishes, and
  // so does a size of 0 or a missing date.
  const facts: [label: string, value: string | false | undefined][] = [
    [t('ollama.family'), details?.family],
    [t('ollama.parameters'), details?.parameterSize],
    [t('ollama.quantization'), details?.quantizationLevel],
    [t('ollama.window'), contextLength !== undefined && t('ollama.tokens', { tokens: contextLength })],
    [t('ollama.capabilities'), capabilities?.join(', ')],
    [t('ollama.size'), sizeBytes > 0 && formatModelSize(sizeBytes)],
    [t('ollama.changed'), modifiedAt && formatDateTime(Date.parse(modifiedAt))],
  ]
  return (
    <Modal open onOpenChange={onClose} title={name}>
      {error !== undefined && <InlineError>{error}</InlineError>}
      {!detail && error === undefined && <Skeleton className="h-40" />}
      {detail && (
        <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-2">
          {facts.map(
            ([label, value]) =>
              value && (
                <div key={label} className="contents">
                  <dt className="text-muted">{label}</dt>
                  <dd className="wrap-anywhere tabular-nums">{value}</dd>
                </div>
              ),
          )}
        </dl>
      )}
    </Modal>
  )
}

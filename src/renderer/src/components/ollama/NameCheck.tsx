/*
 * Turns the state of a name check into a short line for the person. The kind of the state selects
 * the branch, and TypeScript narrows the other fields by it, so message, host and size can be read
 * only where they exist.
 */
import { Check, TriangleAlert } from 'lucide-react'
import { formatModelSize } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Icon, Spinner } from '../ui/index.ts'
import type { NameCheckState } from './useModelExists.ts'

/** Whether a model that somebody names exists, and how large it is. */
export function NameCheck({ check }: { check: NameCheckState }) {
  const { t } = useTranslation()
  switch (check.kind) {
    // Nothing is being checked, so no line takes up space.
    case 'idle':
      return null
    case 'checking':
      return (
        <span className="flex items-center gap-2 text-muted">
          <Spinner size="sm" />
          {t('ollama.checkingName')}
        </span>
      )
    // The check itself gave no answer. This says nothing about the model, which is why it appears
    // as a warning and not as a name that was not found.
    case 'unavailable':
      return (
        <span className="flex items-start gap-2 wrap-anywhere">
          <Icon icon={TriangleAlert} className="mt-0.5 text-warning" />
          <span>
            {t('ollama.checkUnavailable')} {check.message}
          </span>
        </span>
      )
    // The registry has answered, either way. The size is compared with undefined because it may be
    // missing even for a model that exists.
    case 'known':
      return check.exists ? (
        <span className="flex items-center gap-2 text-success">
          <Icon icon={Check} />
          <span>
            {t('ollama.nameFound', { host: check.registryHost })}
            {check.sizeBytes !== undefined && ` · ${formatModelSize(check.sizeBytes)}`}
          </span>
        </span>
      ) : (
        <span className="wrap-anywhere text-error">
          {t('ollama.nameNotFound', { name: check.fullName, host: check.registryHost })}
        </span>
      )
  }
}

/*
 * Shows a list of permissions with a button on each to revoke it, for whichever kind of allowance
 * the caller passes. `nameAllowance` puts an allowance into words, telling file access from tool
 * use by whether it has a `path`. The card keeps no list of its own: a click hands the allowance
 * to `onRevoke`, and its row stays until the caller passes `allowances` without it.
 */
import type { SessionAllowance } from '@loomdesk/ipc/areas/permission'
import type { TFunction } from 'i18next'
import { useTranslation } from '../../i18n/index.ts'
import { getToolPresenter, readableToolName } from '../../contributions/toolPresenter.ts'
import { nameSiteWork, nameToolWork } from '../../contributions/toolWork.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, InlineError } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { useFocusBeside } from './useFocusBeside.ts'

interface AllowanceCardProps<Allowance> {
  title: string
  /** Said where nothing is allowed. */
  emptyNote: string
  /** Undefined until they are known. */
  allowances: readonly Allowance[] | undefined
  /**
   * Null when nothing went wrong. An error is shown above the rows and does not hide them.
   */
  error: string | null
  /** Rejects when it is still allowed. */
  onRevoke(allowance: Allowance): Promise<unknown>
}

/** What agents may do without asking, each with the way to take it back. */
export function AllowanceCard<Allowance extends SessionAllowance>(props: AllowanceCardProps<Allowance>) {
  const { title, emptyNote, allowances, error, onRevoke } = props
  const { t } = useTranslation()
  const leave = useFocusBeside()
  return (
    <SectionCard title={title}>
      {error !== null && <InlineError>{error}</InlineError>}
      {allowances?.length === 0 && <p className="text-pretty text-muted">{emptyNote}</p>}
      {allowances?.map((allowance) => {
        const what = nameAllowance(t, allowance)
        // True only when the name is the bare pattern, which is then set as code. Patterns for
        // sites come back as a sentence and are set as text.
        const isCommand = 'toolName' in allowance && allowance.commandPattern === what
        return (
          <div key={JSON.stringify(allowance)} className="flex items-center justify-between gap-4">
            {isCommand ? (
              <code className="min-w-0 font-mono text-code wrap-anywhere whitespace-pre-wrap">{what}</code>
            ) : (
              <p className="min-w-0 wrap-anywhere first-letter:uppercase">{what}</p>
            )}
            <Button
              variant="secondary"
              size="sm"
              aria-label={t('permissions.revokeOf', { what })}
              onClick={(event) => {
                // Comes first, while the button and its row are still on the page.
                leave(event)
                void tellFailure(onRevoke(allowance), t('permissions.revokeFailed'))
              }}
            >
              {t('permissions.revoke')}
            </Button>
          </div>
        )
      })}
    </SectionCard>
  )
}

function nameAllowance(t: TFunction, allowance: SessionAllowance): string {
  // The key is put together from both fields: `read` without `fileOnly` gives
  // `approval.covers.readFolder`.
  if ('path' in allowance) {
    const { path: name, kind, fileOnly } = allowance
    return t(`approval.covers.${kind}${fileOnly ? 'File' : 'Folder'}`, { name })
  }
  const { toolName: tool, owner, commandPattern: subject, isStep, onlyReads } = allowance
  // The order matters: a pattern is the narrowest description, so it goes before `onlyReads`, and
  // that before `isStep`.
  if (subject !== undefined) {
    const isSite = /^(?:web|browser)$/.test(getToolPresenter(tool).category)
    return isSite ? nameSiteWork(t, tool, subject) : subject
  }
  if (onlyReads) return t('approval.covers.reading', { tool: readableToolName(tool) })
  return isStep ? t('permissions.steps', { tool }) : nameToolWork(t, tool, owner)
}

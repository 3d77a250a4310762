import type { AlwaysAllowEntry } from '@loomdesk/ipc/areas/permission'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { nameToolWork } from '../chat/toolWork.ts'
import { folderNameOf } from '../folders/index.ts'
import { SectionCard } from '../settings/SectionCard.tsx'
import { Button, InlineError, tellFailure } from '../ui/index.ts'
import { useFocusBeside } from './useFocusBeside.ts'
import { usePermissionReading } from './usePermissionReading.ts'

/** What the person has answered with "Always" in a project, each with the way to take it back. */
export function AllowedTools({ projectPath }: { projectPath: string }) {
  const { t } = useTranslation()
  const { value: entries, error } = usePermissionReading(() => invoke('permission:alwaysAllowList', { projectPath }))
  const leave = useFocusBeside()
  const revoke = ({ toolName, owner, commandPattern: command }: AlwaysAllowEntry) =>
    tellFailure(
      invoke('permission:alwaysAllowRevoke', {
        projectPath,
        toolName,
        ...(owner && { owner }),
        ...(command && { command }),
      }),
      t('permissions.revokeFailed'),
    )
  return (
    <SectionCard title={t('permissions.allowed', { project: folderNameOf(projectPath) })}>
      {error !== null && <InlineError>{error}</InlineError>}
      {entries?.length === 0 && <p className="text-pretty text-muted">{t('permissions.allowedNothing')}</p>}
      {entries?.map((entry) => {
        const { toolName, owner, commandPattern } = entry
        const what = commandPattern ?? nameToolWork(t, toolName, owner)
        return (
          <div
            key={JSON.stringify([owner, toolName, commandPattern])}
            className="flex items-center justify-between gap-4"
          >
            {commandPattern === undefined ? (
              <p className="min-w-0 wrap-anywhere first-letter:uppercase">{what}</p>
            ) : (
              <code className="min-w-0 font-mono text-code wrap-anywhere whitespace-pre-wrap">{what}</code>
            )}
            <Button
              variant="secondary"
              size="sm"
              aria-label={t('permissions.revokeOf', { what })}
              onClick={(event) => {
                leave(event)
                void revoke(entry)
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

/*
 * Reads the standing permissions of one project and leaves their display to `AllowanceCard`.
 * Revoking sends back the fields that identify an entry, along with the project's path.
 */
import type { AlwaysAllowEntry } from '@loomdesk/ipc/areas/permission'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { AllowanceCard } from './AllowanceCard.tsx'
import { usePermissionReading } from './usePermissionReading.ts'

/** What the person has answered with "Always" in a project, each with the way to take it back. */
export function AllowedTools({ projectPath }: { projectPath: string }) {
  const { t } = useTranslation()
  const { value, error } = usePermissionReading(() => invoke('permission:alwaysAllowList', { projectPath }))
  // `owner` and `command` are left out entirely when the entry has none, and its `commandPattern`
  // travels under the name `command`.
  const revoke = ({ toolName, owner, commandPattern: command }: AlwaysAllowEntry) =>
    invoke('permission:alwaysAllowRevoke', {
      projectPath,
      toolName,
      ...(owner && { owner }),
      ...(command && { command }),
    })
  return (
    <AllowanceCard
      title={t('permissions.allowed', { project: folderNameOf(projectPath) })}
      emptyNote={t('permissions.allowedNothing')}
      allowances={value}
      error={error}
      onRevoke={revoke}
    />
  )
}

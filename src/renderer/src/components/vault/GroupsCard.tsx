/*
 * Lists the groups of the vault with the number of their entries, adds new ones and deletes them
 * after a question. Groups and entries come from the parent; the card keeps only the name being
 * typed and the group whose deletion is being asked about. Both changes go through `changeVault`,
 * but they fail differently: an error in adding stands below the form, one in deleting is told by
 * `tellFailure`, as its dialog belongs to no form.
 */
import type { ListedVaultEntry, VaultGroup } from '@loomdesk/ipc/areas/vault'
import { Trash2 } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, ConfirmModal, IconButton, InlineError, Input, useAttempt } from '../ui/index.ts'
import { changeVault } from './vault.ts'

interface GroupsCardProps {
  groups: readonly VaultGroup[]
  /**
   * Needed only to count the members of each group.
   */
  entries: readonly ListedVaultEntry[]
}

export function GroupsCard({ groups, entries }: GroupsCardProps) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  // The group the dialog asks about; undefined means no dialog. The whole group is kept because
  // the dialog needs its name as well as its id.
  const [removed, setRemoved] = useState<VaultGroup>()
  const { isBusy, error, attempt } = useAttempt()
  // Counted anew from the entries at each render. The dialog uses it too: 0 members choose the
  // plain question, 3 members the one that names the number.
  const countMembers = ({ id }: VaultGroup) => entries.filter(({ groupId }) => groupId === id).length
  const submit = (event: FormEvent) => {
    // Keeps the browser from sending the form itself, which would reload the page.
    event.preventDefault()
    // A name of blanks alone is ignored without a message.
    if (name.trim() === '') return
    void attempt(async () => {
      await changeVault(invoke('vault:groupCreate', { name: name.trim() }))
      // Reached only if the group was created. After a failure the name stays in the field for
      // another try.
      setName('')
    })
  }
  return (
    <SectionCard title={t('vault.groups')}>
      {groups.map((group) => (
        <div key={group.id} className="flex items-center gap-2">
          <span className="min-w-0 flex-1 truncate font-medium">{group.name}</span>
          <span className="text-muted">{t('vault.groupMemberCount', { count: countMembers(group) })}</span>
          <IconButton
            icon={Trash2}
            label={t('vault.remove', { name: group.name })}
            disabled={isBusy}
            onClick={() => setRemoved(group)}
          />
        </div>
      ))}
      <form onSubmit={submit} className="flex flex-col gap-2">
        <div className="flex gap-2">
          <Input
            aria-label={t('vault.newGroup')}
            placeholder={t('vault.newGroup')}
            maxLength={200}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
          <Button type="submit" variant="secondary" disabled={isBusy}>
            {t('vault.addGroup')}
          </Button>
        </div>
        {error !== undefined && <InlineError>{error}</InlineError>}
      </form>
      {removed && (
        <ConfirmModal
          open
          destructive
          onOpenChange={() => setRemoved(undefined)}
          title={t('vault.deleteGroupTitle', { name: removed.name })}
          description={
            countMembers(removed) === 0
              ? t('vault.deleteGroupConfirmEmpty')
              : t('vault.deleteGroupConfirm', { count: countMembers(removed) })
          }
          confirmLabel={t('vault.removeGroup')}
          cancelLabel={t('common.cancel')}
          onConfirm={() =>
            void tellFailure(changeVault(invoke('vault:groupDelete', { id: removed.id })), t('vault.failed'))
          }
        />
      )}
    </SectionCard>
  )
}

/*
 * Lists the agent profiles with a row for each, followed by the files that could not be read as
 * one. Opening and removing are left to the caller through `onOpen` and `onRemove`. Removal takes
 * two steps: the row only remembers the profile, and the dialog calls `onRemove` once the person
 * confirms.
 */
import type { AgentProfile, ProfileListing } from '@loomdesk/ipc/areas/profile'
import { Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'
import { useModelOptions } from '../providers/index.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, ConfirmModal, Icon, IconButton, InlineError } from '../ui/index.ts'
import { nameModel } from './nameModel.ts'

interface ProfileListProps extends ProfileListing {
  /** Without a profile, for a new one. */
  onOpen(profile?: AgentProfile): void
  /**
   * Called only after the confirmation, so the caller need not ask again.
   */
  onRemove(profile: AgentProfile): void
}

export function ProfileList({ profiles, errors, onOpen, onRemove }: ProfileListProps) {
  const { t } = useTranslation()
  // The profile that the dialog asks about. Being set is what opens the dialog, and any change of
  // its open state clears it, so there is no separate flag to keep in step.
  const [removed, setRemoved] = useState<AgentProfile>()
  return (
    <>
      <SectionCard title={t('profiles.title')}>
        <p className="text-pretty text-muted">{t('profiles.hint')}</p>
        {profiles.map((profile) => (
          <ProfileRow
            key={profile.path}
            profile={profile}
            onOpen={() => onOpen(profile)}
            onRemove={() => setRemoved(profile)}
          />
        ))}
        {errors.map(({ path, message }) => (
          <InlineError key={path}>
            <p>{translateMessage(message)}</p>
            <p className="text-secondary text-muted">{path}</p>
          </InlineError>
        ))}
      </SectionCard>
      <Button className="self-start" onClick={() => onOpen()}>
        <Icon icon={Plus} />
        {t('profiles.add')}
      </Button>
      <ConfirmModal
        open={removed !== undefined}
        onOpenChange={() => setRemoved(undefined)}
        destructive
        title={t('profiles.removeTitle', { name: removed?.name })}
        description={t('profiles.removeHint', { file: removed?.path })}
        confirmLabel={t('profiles.remove')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => removed && onRemove(removed)}
      />
    </>
  )
}

/**
 * The row gets handlers without arguments, as the list has already bound them to the profile.
 */
interface ProfileRowProps {
  profile: AgentProfile
  onOpen(): void
  onRemove(): void
}

/**
 * `onRemove` only asks for the removal here; it deletes nothing by itself.
 */
function ProfileRow({ profile, onOpen, onRemove }: ProfileRowProps) {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const { name, description, models, scope, shadowed } = profile
  // Joined to one line, such as "a, b · scope" for two models. `shadowed` adds a third part when
  // true, and otherwise leaves a falsy entry that is filtered out before joining. A profile
  // without models shows the text for an automatic choice instead.
  const facts = [
    models.length > 0 ? models.map((model) => nameModel(options, model)).join(', ') : t('profiles.auto'),
    t(`profiles.scopes.${scope}`),
    shadowed && t('profiles.shadowed'),
  ]
  return (
    <div>
      <OpenRow
        name={name}
        onOpen={onOpen}
        actions={
          <IconButton
            icon={Trash2}
            label={t('profiles.removeNamed', { name })}
            className="relative"
            onClick={onRemove}
          />
        }
      >
        <span className="line-clamp-2 text-pretty">{description}</span>
        <span className="block truncate text-secondary text-muted">{facts.filter(Boolean).join(' · ')}</span>
      </OpenRow>
    </div>
  )
}

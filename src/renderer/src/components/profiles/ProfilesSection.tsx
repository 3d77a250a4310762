import type { AgentProfile } from '@loomdesk/ipc/areas/profile'
import { useEffect } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Store, tellFailure, useStore } from '../../store/index.ts'
import { useSelectedSession, useSession } from '../sessions/index.ts'
import { InlineError, Skeleton } from '../ui/index.ts'
import { EscalationCard } from './EscalationCard.tsx'
import { type ProfileFields, readFields, toDraft } from './profileFields.ts'
import { ProfileList } from './ProfileList.tsx'
import { ProfilePage } from './ProfilePage.tsx'
import { profilesOf } from './profilesOf.ts'

interface OpenProfile {
  /** Whose project it may belong to. */
  sessionId?: string | undefined
  /** Missing for a new one. */
  path?: string
  /** The fields of the file as it was when the page was opened. */
  read: ProfileFields
  fields: ProfileFields
}

/** The profile that is open, if one is. What people have typed outlives the section, so that nobody loses it. */
const draft = new Store<OpenProfile | undefined>(undefined)

/** Where people describe the agents to which others can hand work. */
export function ProfilesSection() {
  useEffect(() => closeUnchanged, [])
  const selected = useSelectedSession()
  // An open draft keeps its session, so that it is not saved in another project.
  const session = useSession(useStore(draft)?.sessionId ?? null) ?? selected
  const sessionId = session?.environmentId === 'local' ? session.id : undefined
  return <Profiles key={sessionId} sessionId={sessionId} />
}

function Profiles({ sessionId }: { sessionId: string | undefined }) {
  const { t } = useTranslation()
  const reading = profilesOf(sessionId ?? '')
  const { value, error } = useStore(reading)
  const opened = useStore(draft)
  if (!value)
    return error === null ? <Skeleton className="h-40" /> : <InlineError onRetry={reading.reload}>{error}</InlineError>
  if (!opened) {
    const remove = async ({ path }: AgentProfile) =>
      reading.publish(await invoke('profile:delete', { sessionId, path }))
    return (
      <>
        <ProfileList
          {...value}
          onOpen={(profile) => draft.set(open(sessionId, profile))}
          onRemove={(profile) => void tellFailure(remove(profile), t('profiles.notRemoved'))}
        />
        <EscalationCard profiles={value.profiles.filter(({ shadowed }) => !shadowed)} />
      </>
    )
  }
  const profile = value.profiles.find(({ path }) => path === opened.path)
  const current = readFields(profile)
  const isEdited = !isSame(opened.fields, opened.read)
  const fields = isEdited ? opened.fields : current
  return (
    <ProfilePage
      profile={profile}
      sessionId={sessionId}
      fields={fields}
      hasConflict={isEdited && profile !== undefined && !isSame(current, opened.read)}
      onChange={(changed) => draft.set({ ...opened, fields: changed, read: isEdited ? opened.read : current })}
      onSave={async () => {
        const saving = { sessionId, profile: toDraft(fields), previousPath: opened.path }
        reading.publish(await invoke('profile:save', saving))
        draft.set(undefined)
      }}
      onBack={() => draft.set(undefined)}
    />
  )
}

function open(sessionId: string | undefined, profile?: AgentProfile): OpenProfile {
  const fields = readFields(profile)
  return { sessionId, path: profile?.path, read: fields, fields }
}

function closeUnchanged(): void {
  const opened = draft.getState()
  if (opened && isSame(opened.fields, opened.read)) draft.set(undefined)
}

const isSame = (one: ProfileFields, other: ProfileFields) => JSON.stringify(one) === JSON.stringify(other)

/*
 * Binds the workspace's commit settings to configuration keys, with no save step of its own. Each
 * text field reads and writes one key through `useConfigValue`, and the co-author's field is
 * mounted only while the switch is on. The hint for the template fills `{{message}}` with its own
 * spelling, so that the person sees the placeholder itself.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Input, Switch, Textarea, useWrittenText } from '../ui/index.ts'

/** Who makes the commits of this window, and how their messages look. */
export function CommitSettings() {
  const { t } = useTranslation()
  const [isCoAuthored, setCoAuthored] = useConfigValue('git.coAuthoredBy', false)
  return (
    <SectionCard title={t('changes.commits')}>
      <TextField setting="git.authorName" label={t('changes.authorName')} hint={t('changes.authorHint')} />
      <TextField setting="git.authorEmail" label={t('changes.authorEmail')} />
      <SettingRow label={t('changes.coAuthored')}>
        <Switch aria-label={t('changes.coAuthored')} checked={isCoAuthored} onCheckedChange={setCoAuthored} />
      </SettingRow>
      {isCoAuthored && <TextField setting="git.coAuthoredByTrailer" label={t('changes.coAuthor')} />}
      <TextField
        setting="git.commitTemplate"
        label={t('changes.template')}
        hint={t('changes.templateHint', { message: '{{message}}' })}
        isLong
      />
    </SectionCard>
  )
}

interface TextFieldProps {
  /**
   * A closed list of keys, all of them texts, because the field falls back to an empty string
   * where nothing is stored.
   */
  setting: 'git.authorEmail' | 'git.authorName' | 'git.coAuthoredByTrailer' | 'git.commitTemplate'
  label: string
  hint?: string
  isLong?: boolean
}

function TextField({ setting, label, hint, isLong = false }: TextFieldProps) {
  // One pair of value and setter feeds `useWrittenText`, whose props fit both the one-line and the
  // long control.
  const [stored, store] = useConfigValue(setting, '')
  const control = { 'aria-label': label, ...useWrittenText(stored, store) }
  return (
    <SettingRow label={label} hint={hint}>
      {isLong ? <Textarea minRows={2} {...control} /> : <Input {...control} />}
    </SettingRow>
  )
}

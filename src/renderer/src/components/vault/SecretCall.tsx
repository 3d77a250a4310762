import { useTranslation } from '../../i18n/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'

/** What an agent would do with the vault, for the card that asks about it. */
export function SecretCall({ input }: { input: Record<string, unknown> }) {
  const { t } = useTranslation()
  const read = (field: string) => {
    const value = input[field]
    return typeof value === 'string' ? showHiddenCharacters(value) : undefined
  }
  if (Array.isArray(input.secrets)) {
    return (
      <div className="mt-3">
        <p className="text-muted">{t('vault.call.gets')}</p>
        <ul className="font-medium wrap-anywhere">
          {input.secrets.map(String).map((name) => (
            <li key={name}>{showHiddenCharacters(name)}</li>
          ))}
        </ul>
        <p className="mt-1 text-pretty text-muted">{t('vault.call.risk')}</p>
      </div>
    )
  }
  const name = read('secret') ?? ''
  const page = read('page')
  if (page !== undefined) {
    const field = input.field === 'login' || input.field === 'username' ? input.field : 'password'
    return <p className="mt-3 wrap-anywhere">{t(`vault.call.enters.${field}`, { name, page })}</p>
  }
  const website = read('website')
  const before = read('before')
  const group = read('group')
  // Only sorting says nothing of a website or a value.
  const isSorted = website === undefined && input.replaces === undefined
  const facts = [
    input.replaces === undefined && name,
    input.replaces === true && t('vault.call.replaces', { name }),
    input.replaces === false && t('vault.call.creates', { name, count: Number(input.characters) }),
    website === '*' && t('vault.call.anyWebsite'),
    website !== undefined && website !== '*' && t('vault.call.website', { website }),
    isSorted && (group ? t('vault.call.group', { group }) : t('vault.call.noGroup')),
    before !== undefined && t('vault.call.websiteBefore', { website: before }),
  ]
  return (
    <div className="mt-3 wrap-anywhere">
      {facts.filter(Boolean).map((fact) => (
        <p key={String(fact)}>{fact}</p>
      ))}
    </div>
  )
}

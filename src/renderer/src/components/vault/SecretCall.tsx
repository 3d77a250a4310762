/*
 * Puts an agent's call to the vault into sentences, for the person who has to decide about it. The
 * shape of the input chooses the form: a list of secrets to hand over, a secret to enter on a
 * page, or else a list of facts about storing, changing, importing or deleting. The input is
 * untyped, so fields are checked as they are read, and names are shown with their hidden
 * characters made visible.
 */
import { useTranslation } from '../../i18n/index.ts'
import { ScrollArea } from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'

interface HandedSecret {
  secret: string
  /** Missing in a call as the model wrote it. */
  variable?: string
  /** The variable holds its path. */
  isFile?: boolean
}

/** What an agent would do with the vault, for the card that asks about it. */
export function SecretCall({ input }: { input: Record<string, unknown> }) {
  const { t } = useTranslation()
  // A field that is missing or not a string gives undefined, which the code below takes as not
  // part of the call.
  const read = (field: string) => {
    const value = input[field]
    return typeof value === 'string' ? showHiddenCharacters(value) : undefined
  }
  // Comes first: a call with a list of secrets is shown as that, whatever else it holds.
  if (Array.isArray(input.secrets)) {
    return (
      <div className="mt-3">
        <p className="text-muted">{t('vault.call.gets')}</p>
        <ul className="wrap-anywhere">
          {(input.secrets as HandedSecret[]).map(({ secret, variable, isFile }) => (
            <li key={`${secret} ${variable}`}>
              <span className="font-medium">{showHiddenCharacters(secret)}</span>{' '}
              {variable !== undefined && (
                <span className="text-muted">
                  {t(isFile ? 'vault.call.file' : 'vault.call.variable', { variable })}
                </span>
              )}
            </li>
          ))}
        </ul>
        <p className="mt-1 text-pretty text-muted">{t('vault.call.risk')}</p>
      </div>
    )
  }
  const name = read('secret') ?? ''
  const page = read('page')
  if (page !== undefined) {
    // Only these three values can reach the translation key. Anything else counts as the password.
    const field = input.field === 'login' || input.field === 'username' ? input.field : 'password'
    return <p className="mt-3 wrap-anywhere">{t(`vault.call.enters.${field}`, { name, page })}</p>
  }
  const website = read('website')
  const before = read('before')
  const group = read('group')
  const directory = read('directory')
  const deletedGroup = read('deleteGroup')
  // Kept as they came; hidden characters are made visible when the list is rendered.
  const names = Array.isArray(input.names) ? input.names.map(String) : []
  // Both true and false mean that a secret is stored, over an old one or as a new one. Only a
  // missing field means that none is.
  const isStored = input.replaces !== undefined
  // Not a number when the field is missing, but it is used only for a stored secret.
  const count = Number(input.characters)
  // Conditions that don't hold leave false, undefined or an empty string, which are filtered out
  // below. For example, `replaces: false` with 32 characters and no other flags gives three facts:
  // created, drawn with 32 characters, for one project. A group of null means taken out of its
  // group, while a missing one says nothing. Names count as imported if there is a directory,
  // otherwise as deleted.
  const facts = [
    input.replaces === true && t('vault.call.replaces', { name }),
    input.replaces === false && t('vault.call.creates', { name }),
    isStored && t(input.isKnown ? 'vault.call.known' : 'vault.call.drawn', { count }),
    isStored && t(input.inAllProjects ? 'vault.call.allProjects' : 'vault.call.oneProject'),
    !isStored && name,
    website === '*' && t('vault.call.anyWebsite'),
    website !== undefined && website !== '*' && t('vault.call.website', { website }),
    before !== undefined && t('vault.call.websiteBefore', { website: before }),
    group && t('vault.call.group', { group }),
    input.group === null && t('vault.call.noGroup'),
    deletedGroup !== undefined && t('vault.call.deletesGroup', { group: deletedGroup }),
    directory !== undefined && t('vault.call.imports', { directory, count: names.length }),
    directory === undefined && names.length > 0 && t('vault.call.deletes', { count: names.length }),
  ]
  return (
    <div className="mt-3 wrap-anywhere">
      {facts.filter(Boolean).map((fact) => (
        <p key={String(fact)}>{fact}</p>
      ))}
      {names.length > 0 && (
        <ScrollArea
          aria-label={t('vault.call.names')}
          className="mt-1 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken px-3 py-2"
        >
          <ul>
            {names.map((entry, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- secrets may share a name
              <li key={index}>{showHiddenCharacters(entry)}</li>
            ))}
          </ul>
        </ScrollArea>
      )}
    </div>
  )
}

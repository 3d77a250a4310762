/*
 * Edits a provider's connection, saves it and tries it out, all from one submit button. The field
 * texts live in a draft from `useProviderDraft`, and `Outcome` holds how far the current attempt
 * has come. A submit first checks the fields, then saves if there is something new, then tests
 * with the id of the saved provider. A failure on the way ends in `refuse`, which puts the message
 * at a field or above the button. Editing a field after that clears the outcome.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { SESSION_MODES } from '@loomdesk/ipc/page'
import { ChevronRight, CircleCheck, TriangleAlert } from 'lucide-react'
import { useRef, useState, type SubmitEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { SESSION_MODE_LABEL } from '../sessions/ModeMenu.tsx'
import { nameProvider } from '../providers/index.ts'
import { Button, Field, Icon, InlineError, Input, Select, Spinner } from '../ui/index.ts'
import {
  buildProviderInput,
  findNewKeyHolder,
  findProblem,
  findRefusedField,
  isSubscription,
  needsKey,
  type ProviderFields,
  type ProviderSubject,
} from './providerFields.ts'
import { useProviderDraft } from './useProviderDraft.ts'

/**
 * One value for the whole attempt, so that contradictory states such as saving and refused cannot
 * be held together. The usual path is none, saving, testing, connected; an unchanged provider
 * skips saving. Without a `field`, a refusal is shown above the submit button.
 */
type Outcome =
  | { kind: 'none' | 'saving' | 'testing' }
  /** `newAddress` is where the server was found in place of the address that was entered. */
  | { kind: 'connected'; models: number; newAddress?: string }
  | { kind: 'refused'; message: string; field?: keyof ProviderFields }

export interface ProviderFormProps extends ProviderSubject {
  /**
   * Must resolve to the stored provider: its id is what gets tested, and its address is what the
   * test's answer is compared with.
   */
  onSave(input: ChannelRequest<'provider:upsert'>): Promise<ProviderSummary>
  /** Asks the saved provider for its models, and answers how many it has and where. */
  onTest(id: string): Promise<{ models: number; baseUrl?: string }>
  /** Offered as the next step once the provider has models. */
  onStartSession?(): void
}

/** Makes a provider or changes one. Its one button saves what is new and then tries the connection. */
export function ProviderForm({ provider, entry, onSave, onTest, onStartSession }: ProviderFormProps) {
  const { t } = useTranslation()
  const form = useRef<HTMLFormElement>(null)
  const subject = { provider, entry }
  // `write` replaces all the fields at once, so a change to one has to spread the others.
  const { fields, isEdited, write, end } = useProviderDraft(subject)
  const [outcome, setOutcome] = useState<Outcome>({ kind: 'none' })
  const isSaving = outcome.kind === 'saving'
  // Counts attempts, so that the result of an earlier test is ignored. The person need not wait for a slow server.
  const attempt = useRef(0)
  // A provider that does not exist yet counts as changed even with untouched fields, because there
  // is nothing to test until it has been saved. This also decides whether the button offers to
  // save or just to test.
  const isChanged = !provider || isEdited

  // Finds the input by its `name`, which `inputOf` sets to the field's key. A field under "more"
  // sits in a closed `details` and could not take the focus, so that is opened first. The focus
  // moves only if it is still within the form; someone who has gone elsewhere during a slow test
  // is not pulled back.
  const refuse = (message: string, field?: keyof ProviderFields) => {
    setOutcome({ kind: 'refused', message, field })
    const input = field && form.current?.elements.namedItem(field)
    if (!(input instanceof HTMLElement)) return
    input.closest('details')?.setAttribute('open', '')
    if (form.current?.contains(document.activeElement)) input.focus()
  }
  const submit = async (event: SubmitEvent) => {
    event.preventDefault()
    // The button is marked with `aria-disabled`, which does not stop a click or Enter, so a second
    // save is held off here. During a test a new submit goes through and supersedes the running
    // one.
    if (isSaving) return
    const found = findProblem(fields, subject)
    if (found) {
      refuse(t(`settings.${found.problem}`), found.field)
      return
    }
    // Each attempt remembers its own number. If the first is still testing as number 1 and a
    // second submit raises the counter to 2, the answer to the first no longer matches and is
    // dropped.
    const current = ++attempt.current
    try {
      // An existing provider without edits keeps this value and goes straight to the test.
      // Otherwise the saved answer takes its place, which is how a new provider gets the id that
      // the test needs.
      let saved = provider
      if (!saved || isChanged) {
        setOutcome({ kind: 'saving' })
        saved = await onSave(buildProviderInput(fields, subject))
        // Deletes the draft, and with it the key.
        end()
      }
      setOutcome({ kind: 'testing' })
      const { models, baseUrl } = await onTest(saved.id)
      // Typing during the test raises the counter as well, so a result for the old values does not
      // appear beside the new ones.
      if (attempt.current !== current) return
      // Set only when the test answers with an address other than the saved one. Equal addresses
      // give undefined, and the line then reports the connection alone.
      const newAddress = baseUrl === saved.baseUrl ? undefined : baseUrl
      setOutcome({ kind: 'connected', models, newAddress })
    } catch (error) {
      // Failed saves and failed tests both arrive here. `findRefusedField` may name the field to
      // blame; otherwise the message stands for the form as a whole.
      if (attempt.current === current) refuse(formatError(error), findRefusedField(error))
    }
  }

  const inputOf = (field: keyof ProviderFields) => ({
    name: field,
    value: fields[field],
    autoComplete: 'off',
    spellCheck: false,
    // The text is written in any state. While saving, though, the outcome and the counter are left
    // alone: resetting them would unlock the button in the middle of the save and make its own
    // result look outdated.
    onChange: (event: { target: { value: string } }) => {
      write({ ...fields, [field]: event.target.value })
      if (isSaving) return
      attempt.current++
      setOutcome({ kind: 'none' })
    },
  })
  const errorOf = (field: keyof ProviderFields) =>
    outcome.kind === 'refused' && outcome.field === field ? outcome.message : undefined
  const isKeyNeeded = needsKey(fields, subject)
  // The order matters. A key that would go to a new host is announced even if one is stored, since
  // that is the more pressing news. Then comes the note that a key is stored, and last the hint
  // for a service that needs one. In the remaining case the result is false and no hint is shown.
  const describeKey = () => {
    const newHolder = findNewKeyHolder(fields, subject)
    if (newHolder) return t('settings.apiKeyMoves', { host: newHolder })
    if (provider?.hasApiKey) return t('settings.apiKeyStored')
    return isKeyNeeded && t('settings.apiKeyHint', { name: entry?.name })
  }
  const address = (
    <Field label={t('settings.address')} error={errorOf('baseUrl')}>
      <Input
        type="url"
        inputMode="url"
        placeholder={entry?.defaultBaseUrl ?? 'http://localhost:8080/v1'}
        // The first field that the person has to fill in has the focus.
        data-autofocus={provider || isKeyNeeded ? undefined : ''}
        {...inputOf('baseUrl')}
      />
    </Field>
  )
  const key = (
    <Field
      label={isKeyNeeded ? t('settings.apiKey') : t('settings.apiKeyOptional')}
      hint={describeKey()}
      error={errorOf('apiKey')}
    >
      <Input
        type="password"
        placeholder={provider?.hasApiKey ? '••••••••••••' : undefined}
        data-autofocus={!provider && isKeyNeeded ? '' : undefined}
        {...inputOf('apiKey')}
      />
    </Field>
  )
  // A service is known by its address, and a server on this machine asks for no key.
  const home = entry?.defaultBaseUrl
  // The likelier field comes first, and the second moves under "more" when the service has a
  // default address. An https default gives key, then address under "more"; an http default gives
  // address, then key under "more". Without a default both stand in the open, address first.
  const access = home?.startsWith('https:') ? [key, address] : [address, key]
  // A subscription gets neither field: both names are undefined and React draws nothing for them.
  const [first, second] = isSubscription(subject) ? [] : access
  return (
    <form ref={form} noValidate autoComplete="off" onSubmit={submit} className="flex flex-col gap-4">
      {first}
      {!home && second}
      <details className="group/more">
        <summary className="focus-ring flex min-h-control cursor-default list-none items-center gap-1 self-start rounded-control text-muted transition-colors hover:text-fg">
          <Icon icon={ChevronRight} size="sm" className="transition-transform group-open/more:rotate-90" />
          {t('settings.more')}
        </summary>
        <div className="grid items-start gap-4 pt-3 @md:grid-cols-2">
          {home && second}
          <Field label={t('settings.providerName')}>
            <Input placeholder={entry && nameProvider(entry.name)} {...inputOf('name')} />
          </Field>
          {provider && (
            <>
              <Field
                label={t('settings.providerAlias')}
                hint={t('settings.providerAliasHint')}
                error={errorOf('alias')}
              >
                <Input maxLength={8} {...inputOf('alias')} />
              </Field>
              <Field label={t('settings.defaultMode')}>
                <Select
                  options={[
                    { value: '', label: t('settings.defaultModeNone') },
                    ...SESSION_MODES.map((mode) => ({ value: mode, label: t(SESSION_MODE_LABEL[mode]) })),
                  ]}
                  {...inputOf('defaultMode')}
                  className="w-full"
                />
              </Field>
              <Field label={t('settings.monthlyTokens')} hint={t('settings.monthlyTokensHint')}>
                <Input inputMode="decimal" {...inputOf('monthlyTokenLimitB')} />
              </Field>
            </>
          )}
        </div>
      </details>
      {outcome.kind === 'refused' && !outcome.field && <InlineError>{outcome.message}</InlineError>}
      <div className="flex flex-wrap items-center gap-3">
        {outcome.kind === 'connected' && outcome.models > 0 && onStartSession && (
          <Button onClick={onStartSession}>{t('settings.startSession')}</Button>
        )}
        <Button type="submit" variant={isChanged ? 'primary' : 'secondary'} aria-disabled={isSaving}>
          {provider ? t(isChanged ? 'common.save' : 'settings.testConnection') : t('settings.addProvider')}
        </Button>
        <OutcomeLine outcome={outcome} />
      </div>
    </form>
  )
}

/**
 * Shows progress and success beside the button. A refusal yields nothing here, because the form
 * already shows its message at the field or above the button. A connection that brings 0 models
 * gets the warning icon and a different text.
 */
function OutcomeLine({ outcome }: { outcome: Outcome }) {
  const { t } = useTranslation()
  switch (outcome.kind) {
    case 'none':
    case 'refused':
      return null
    case 'saving':
    case 'testing':
      return <Spinner size="sm" label={t(`settings.${outcome.kind}`)} />
    case 'connected':
      return (
        <output className="flex items-center gap-1.5">
          {outcome.models > 0 ? (
            <Icon icon={CircleCheck} className="text-success" />
          ) : (
            <Icon icon={TriangleAlert} className="text-warning" />
          )}
          {t(outcome.models > 0 ? 'settings.connected' : 'settings.connectedWithoutModels', { count: outcome.models })}
          {outcome.newAddress && ` ${t('settings.addressFound', { address: outcome.newAddress })}`}
        </output>
      )
  }
}

/*
 * Creates a vault from a master password that is typed twice or generated. The same form serves
 * the first vault and one that replaces a vault already there; the presence of `onCancel` decides
 * between the two, in the title, the request and the cancel button. The password is checked here
 * before anything is sent, and failures of the request itself show above the buttons.
 */
import { SHORTEST_MASTER_PASSWORD } from '@loomdesk/ipc/constants/vault'
import { type FormEvent, useState } from 'react'
import { generateSecret } from '../../../../shared/secrets/passwordGenerator.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, Field, InlineError, Input, useAttempt, useCopying } from '../ui/index.ts'
import { changeVault } from './vault.ts'

interface NewVaultProps {
  /** The vault that is there is put aside for it. The person may still change their mind. */
  onCancel?(): void
}

export function NewVault({ onCancel }: NewVaultProps) {
  const { t } = useTranslation()
  const [password, setPassword] = useState('')
  const [repeated, setRepeated] = useState('')
  const [isSuggested, setSuggested] = useState(false)
  // What the last submit found, not a live check: typing doesn't change it, only the next submit
  // or a suggestion does.
  const [problem, setProblem] = useState<'short' | 'mismatch'>()
  const { isBusy, error, attempt } = useAttempt()
  const { isCopied, copy } = useCopying(() => password)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const found = findProblem(password, repeated)
    // Set even when nothing was found, so that the message of an earlier try goes away.
    setProblem(found)
    if (found) return
    // `replaces` is left out altogether unless the form was opened with `onCancel`, as spreading
    // undefined adds no key.
    await attempt(() => changeVault(invoke('vault:create', { password, ...(onCancel && { replaces: true }) })))
  }
  // Fills both fields with the same password, so that they match without retyping, and clears a
  // message that was about the old input.
  const suggest = () => {
    // Leaves out characters that are easily confused, as the password may be copied from paper.
    const suggested = generateSecret({ avoidAmbiguous: true })
    setPassword(suggested)
    setRepeated(suggested)
    setSuggested(true)
    setProblem(undefined)
  }
  // A generated password is visible, so that the person can write it down.
  const type = isSuggested ? 'text' : 'password'
  return (
    <SectionCard title={t(onCancel ? 'vault.createAnew' : 'vault.title')}>
      <form noValidate autoComplete="off" onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
        <p className="text-pretty text-muted">
          {t('vault.about')} {t('vault.createHint')}
        </p>
        <Field
          label={t('vault.password')}
          error={problem === 'short' && t('vault.passwordShort', { count: SHORTEST_MASTER_PASSWORD })}
        >
          <Input
            type={type}
            autoComplete="new-password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </Field>
        <Field label={t('vault.passwordAgain')} error={problem === 'mismatch' && t('vault.passwordMismatch')}>
          <Input
            type={type}
            autoComplete="new-password"
            value={repeated}
            onChange={(event) => setRepeated(event.target.value)}
          />
        </Field>
        {error !== undefined && <InlineError>{error}</InlineError>}
        <div className="flex flex-wrap gap-2">
          <Button type="submit" disabled={isBusy}>
            {t('vault.create')}
          </Button>
          <Button variant="secondary" onClick={suggest}>
            {t('vault.suggest')}
          </Button>
          {password !== '' && (
            <Button variant="ghost" onClick={copy}>
              {t(isCopied ? 'common.copied' : 'common.copy')}
            </Button>
          )}
          {onCancel && (
            <Button variant="ghost" onClick={onCancel}>
              {t('common.cancel')}
            </Button>
          )}
        </div>
      </form>
    </SectionCard>
  )
}

/**
 * Checks the length first, so one message shows at a time: two different passwords that are both
 * too short give 'short', and 'mismatch' comes up only once the first is long enough.
 */
function findProblem(password: string, repeated: string): 'short' | 'mismatch' | undefined {
  // Blanks count towards the length, as nothing is trimmed here or before sending.
  if (password.length < SHORTEST_MASTER_PASSWORD) return 'short'
  return password === repeated ? undefined : 'mismatch'
}

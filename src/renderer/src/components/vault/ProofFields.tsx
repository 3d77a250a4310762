import type { ChannelInput } from '@loomdesk/ipc'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Field, Input, takeFocus } from '../ui/index.ts'

/** What opens the vault, as the person enters it. */
export function useProof() {
  const [proof, setProof] = useState<ChannelInput<'vault:unlock'>>({ password: '', recovery: false })
  return {
    proof,
    setProof,
    /** People copy the recovery key from paper, with blanks and capitals. */
    readProof: () =>
      proof.recovery ? { ...proof, password: proof.password.replaceAll(/\s/g, '').toLowerCase() } : proof,
  }
}

type ProofFieldsProps = Pick<ReturnType<typeof useProof>, 'proof' | 'setProof'> & { error: string | undefined }

export function ProofFields({ proof: { password, recovery }, setProof, error }: ProofFieldsProps) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-col items-start gap-2">
      <Field label={t(recovery ? 'vault.recoveryKey' : 'vault.password')} error={error} className="w-full">
        <Input
          // A new field for each kind of secret, so that neither is shown as the other.
          key={String(recovery)}
          ref={takeFocus}
          type={recovery ? 'text' : 'password'}
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          value={password}
          className={recovery ? 'font-mono' : undefined}
          onChange={(event) => setProof({ password: event.target.value, recovery })}
        />
      </Field>
      <Button
        variant="ghost"
        size="sm"
        className="-ml-2"
        onClick={() => setProof({ password: '', recovery: !recovery })}
      >
        {t(recovery ? 'vault.usePassword' : 'vault.useRecovery')}
      </Button>
    </div>
  )
}

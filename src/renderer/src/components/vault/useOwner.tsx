/*
 * Wraps requests that may be answered with `identityNeeded` in place of a result. Then a promise
 * waits while the caller's `question` is on screen, and its end settles the promise: after proof
 * the same request is sent again, after a refusal the answer is undefined. Errors of the request
 * itself pass through to the caller.
 */
import type { IdentityNeeded } from '@loomdesk/ipc/areas/vault'
import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Button, Modal, useAttempt } from '../ui/index.ts'
import { ProofFields, useProof } from './ProofFields.tsx'

/**
 * Asks for what only the vault's owner gets. When they have to show first who they are, they are asked to. Answers nothing when
 * they would rather not. The caller renders `question`.
 */
export function useOwner() {
  // The resolver is wrapped in an object because React would call a bare function given to
  // `setAsked` as an updater.
  const [asked, setAsked] = useState<{ answer(isOwner: boolean): void }>()
  const askAsOwner = async <Answer extends object>(
    request: () => Promise<Answer | IdentityNeeded>,
  ): Promise<Answer | undefined> => {
    const answer = await request()
    if (!('identityNeeded' in answer)) return answer
    const isOwner = await new Promise<boolean>((resolve) => setAsked({ answer: resolve }))
    setAsked(undefined)
    // Goes through the whole check again, so a second `identityNeeded` opens the question once
    // more.
    return isOwner ? askAsOwner(request) : undefined
  }
  return { askAsOwner, question: asked && <OwnerQuestion onEnd={asked.answer} /> }
}

function OwnerQuestion({ onEnd }: { onEnd(isOwner: boolean): void }) {
  const { t } = useTranslation()
  const form = useId()
  const { readProof, ...fields } = useProof()
  const { isBusy, error, attempt } = useAttempt()
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // A failed proof keeps the question open with its error, and the waiting promise stays
    // unsettled until the person succeeds or cancels.
    if (await attempt(() => invoke('vault:identify', readProof()))) onEnd(true)
  }
  return (
    <Modal
      open
      onOpenChange={() => onEnd(false)}
      title={t('vault.identifyTitle')}
      description={t('vault.identifyHint')}
      footer={
        <>
          <Button variant="secondary" onClick={() => onEnd(false)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={form} disabled={isBusy || fields.proof.password === ''}>
            {t('vault.identify')}
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={(event) => void submit(event)}>
        <ProofFields {...fields} error={error} />
      </form>
    </Modal>
  )
}

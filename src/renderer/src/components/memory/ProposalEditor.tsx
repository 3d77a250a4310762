/*
 * Lets the person reword what an agent proposes to remember, then accept or reject it. The wording
 * lives in a draft, and MemoryForm runs accept or reject and closes only if that succeeds. A
 * proposal refused for want of explicit confirmation can be accepted by saving once more.
 */
import type { MemoryProposalSummary } from '@loomdesk/ipc/areas/memory'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { useDraft } from '../../store/index.ts'
import { Field, Input, takeFocus, Textarea } from '../ui/index.ts'
import { MemoryForm } from './MemoryForm.tsx'

interface ProposalEditorProps {
  sessionId: string
  proposal: MemoryProposalSummary
  onClose(): void
  onChange(): Promise<void>
}

/** What an agent would like to remember. The person says it in their own words, or turns it down. */
export function ProposalEditor({ sessionId, proposal, onClose, onChange }: ProposalEditorProps) {
  const { t } = useTranslation()
  const { id, scope } = proposal
  const { value: answer, write, end } = useDraft(`proposal ${id}`, proposal)
  /** The person has read that it looks like a secret. */
  const [isWarned, setWarned] = useState(false)
  const accept = async () => {
    // The form shows only one of subject and description, depending on the scope. Both are sent,
    // the one without a field as the proposal brought it.
    const { description, subject, text } = answer
    try {
      // Left undefined on the first try. It becomes true only after the refusal handled below.
      const confirmSensitive = isWarned || undefined
      await invoke('memory:acceptProposal', { sessionId, id, description, subject, text, confirmSensitive })
    } catch (error) {
      // Any other failure sets the flag back to false, so a confirmation counts only right after
      // that refusal. The error is thrown on because MemoryForm would otherwise take the save as
      // done, end the draft and close.
      setWarned(error instanceof Refusal && error.code === 'memoryRefusal.explicit-confirmation-required')
      throw error
    }
    await onChange()
  }
  const reject = async () => {
    await invoke('memory:rejectProposal', { sessionId, id })
    await onChange()
  }
  return (
    <MemoryForm
      saveLabel={t('memory.remember')}
      onSave={accept}
      deleteLabel={t('memory.reject')}
      onDelete={reject}
      onEnd={end}
      onClose={onClose}
    >
      {scope === 'team' ? (
        <Field label={t('memory.subject')} hint={t('memory.teamHint')}>
          <Input
            required
            value={answer.subject ?? ''}
            onChange={(event) => write({ ...answer, subject: event.target.value })}
          />
        </Field>
      ) : (
        <Field label={t('memory.description')} hint={t('memory.descriptionHint')}>
          <Input
            required
            value={answer.description ?? ''}
            onChange={(event) => write({ ...answer, description: event.target.value })}
          />
        </Field>
      )}
      <Textarea
        ref={takeFocus}
        aria-label={t('memory.proposalText')}
        required
        minRows={2}
        maxRows={16}
        value={answer.text}
        onChange={(event) => write({ ...answer, text: event.target.value })}
      />
    </MemoryForm>
  )
}

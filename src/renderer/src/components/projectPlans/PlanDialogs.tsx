/*
 * Holds the dialogs for reading about a plan, handing it over and removing it. They leave the
 * actual change to the caller: each receives the plan with `onClose`, and the two that act report
 * through `onConfirm`. Only the handover waits for the outcome, because it has a written note to
 * lose.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { DialogProps } from '../../contributions/index.ts'
import { formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useDraft } from '../../store/index.ts'
import { Button, ConfirmModal, Field, Modal, Textarea, useAttempt } from '../ui/index.ts'
import { useHolder, useReservation } from '../projects/index.ts'

interface PlanDialogProps extends DialogProps {
  plan: ProjectPlan
}

export function PlanInformationDialog({
  plan,
  session,
  onClose,
}: PlanDialogProps & { session: SessionSummary | undefined }) {
  const { t } = useTranslation()
  const reservation = useReservation(plan)
  const holder = useHolder(plan)
  // The translated labels are the keys, so their order here is the order on screen, and two equal
  // labels would leave only the later fact. A missing or empty fact is skipped when the list is
  // drawn. A reservation without a holder is read as the person's own and shows `you`, while a
  // holder without a name becomes `somebody`. The plan's own branch goes before that of the
  // session.
  const facts = {
    [t('projectPlans.takenBy')]:
      reservation &&
      t('projectPlans.takenUntil', {
        name: holder ? holder.name || t('project.somebody') : t('projectPlans.you'),
        time: formatEnd(reservation.until),
      }),
    [t('projectPlans.conversation')]: session?.title,
    [t('projectPlans.branch')]: plan.branch ?? session?.branch,
    [t('projectPlans.published')]: plan.lastPushedCommit?.slice(0, 7),
    [t('projectPlans.review')]: plan.prUrl,
    // An account on this computer alone has no name.
    [plan.handoffBy ? t('projectPlans.handedOverBy', { name: plan.handoffBy }) : t('projectPlans.lastNote')]:
      plan.handoffSummary,
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={plan.title}
      description={plan.description}
      footer={
        <Button variant="secondary" data-autofocus onClick={onClose}>
          {t('common.close')}
        </Button>
      }
    >
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-2">
        {Object.entries(facts).map(
          ([label, fact]) =>
            fact && (
              <div key={label} className="contents">
                <dt className="text-muted">{label}</dt>
                <dd className="whitespace-pre-line wrap-anywhere">{fact}</dd>
              </div>
            ),
        )}
      </dl>
    </Modal>
  )
}

/** Asks for a note to whoever goes on with the plan. */
export function HandOverDialog({
  plan,
  onClose,
  onConfirm,
}: PlanDialogProps & { onConfirm(note: string): Promise<unknown> }) {
  const { t } = useTranslation()
  // The draft is named after the plan, so notes for different plans do not mix. Cancelling does
  // not call `end`, which is left to a successful handover.
  const { value: note, write, end } = useDraft(`hand over ${plan.id}`, '', { isKept: true })
  const { isBusy, error, attempt } = useAttempt()
  const confirm = () =>
    attempt(async () => {
      // The order matters: if `onConfirm` rejects, neither `end` nor `onClose` is reached, so the
      // note stays in the open dialog and the error appears at the field. The note is sent without
      // outer blanks, and one of blanks alone keeps the button disabled.
      await onConfirm(note.trim())
      end()
      onClose()
    })
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('projectPlans.handOverTitle', { title: plan.title })}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isBusy || note.trim() === ''} onClick={() => void confirm()}>
            {t('projectPlans.handOver')}
          </Button>
        </>
      }
    >
      <Field label={t('projectPlans.handOverNote')} hint={t('projectPlans.handOverHint')} error={error}>
        <Textarea data-autofocus maxRows={12} value={note} onChange={(event) => write(event.target.value)} />
      </Field>
    </Modal>
  )
}

/**
 * Passes `onConfirm` straight to the modal and does not wait for a result, so a removal that fails
 * has to be reported by the caller.
 */
export function RemovePlanDialog({ plan, onClose, onConfirm }: PlanDialogProps & { onConfirm(): void }) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('projectPlans.removeTitle', { title: plan.title })}
      description={t('projectPlans.removeWarning')}
      confirmLabel={t('projectPlans.removeConfirm')}
      cancelLabel={t('common.cancel')}
      onConfirm={onConfirm}
    />
  )
}

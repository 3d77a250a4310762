/*
 * Shows and edits the order in which agents take over a failed task. The stored setting and the
 * profiles go through `resolveEscalationOrder`, whose `source` decides whether the order is shown
 * as plain text or as a list that can be sorted. Edits in that list are written straight to the
 * setting, and the next render resolves them again. Profiles left out are listed below with the
 * reason.
 */
import type { AgentProfile } from '@loomdesk/ipc/areas/profile'
import { X } from 'lucide-react'
import { type EscalationOrder, resolveEscalationOrder } from '../../../../shared/planEscalation.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { IconButton, Select, SortableRow, Switch } from '../ui/index.ts'

/** Which agent tries a task of a plan that another one has failed. */
export function EscalationCard({ profiles }: { profiles: readonly AgentProfile[] }) {
  const { t } = useTranslation()
  // Null stands for the automatic order. Switching to manual stores the order shown at that
  // moment, so the person starts from it, or all names when that order is empty.
  const [manual, setManual] = useConfigValue('profiles.escalationOrder')
  const names = profiles.map(({ name }) => name)
  // A setting without a value is passed as null, the same as one that was switched back to
  // automatic.
  const { source, order, excluded } = resolveEscalationOrder(profiles, manual ?? null)
  return (
    <SectionCard title={t('escalation.title')}>
      <SettingRow label={t('escalation.automatic')} hint={t('escalation.hint')}>
        <Switch
          aria-label={t('escalation.automatic')}
          checked={source === 'derived'}
          onCheckedChange={(isDerived) => setManual(isDerived ? null : order.length > 0 ? order : names)}
        />
      </SettingRow>
      {source === 'manual' ? (
        <ManualOrder order={order} names={names} onChange={setManual} />
      ) : (
        <p>{order.length > 0 ? order.join(' → ') : t('escalation.none')}</p>
      )}
      {excluded.length > 0 && <Excluded excluded={excluded} />}
    </SectionCard>
  )
}

interface ManualOrderProps {
  order: readonly string[]
  names: readonly string[]
  onChange(order: string[]): void
}

function ManualOrder({ order, names, onChange }: ManualOrderProps) {
  const { t } = useTranslation()
  // With the names a, b and c and the order b, this leaves a and c to add. A picked name goes to
  // the end of the order, and the select disappears once nothing is left.
  const others = names.filter((name) => !order.includes(name))
  return (
    <div className="flex flex-col gap-2">
      <ol className="rounded-block border border-border">
        {order.map((name) => (
          <SortableRow
            key={name}
            id={name}
            ids={order}
            handleLabel={t('escalation.move', { name })}
            onReorder={onChange}
            className="py-0.5 pr-1 only:pl-3"
          >
            <span className="min-w-0 flex-1 truncate">{name}</span>
            <IconButton
              icon={X}
              size="sm"
              label={t('escalation.remove', { name })}
              onClick={() => onChange(order.filter((other) => other !== name))}
            />
          </SortableRow>
        ))}
      </ol>
      {others.length > 0 && (
        <Select
          aria-label={t('escalation.add')}
          className="self-start"
          value=""
          onChange={({ target }) => onChange([...order, target.value])}
          options={[{ value: '', label: t('escalation.add') }, ...others.map((name) => ({ value: name, label: name }))]}
        />
      )}
    </div>
  )
}

/** Why some profiles have no place in it. */
function Excluded({ excluded }: Pick<EscalationOrder, 'excluded'>) {
  const { t } = useTranslation()
  // One line for each reason, in the order in which the reasons first occur.
  const reasons = [...new Set(excluded.map(({ reason }) => reason))]
  return (
    <ul className="text-secondary text-muted">
      {reasons.map((reason) => {
        // If a and c share a reason and b has another, the lines name "a, c" and "b".
        const names = excluded.filter((other) => other.reason === reason).map(({ name }) => name)
        return <li key={reason}>{`${names.join(', ')}: ${t(`escalation.excluded.${reason}`)}`}</li>
      })}
    </ul>
  )
}

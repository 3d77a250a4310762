import { useTranslation } from '../../i18n/index.ts'

interface PinBadgeProps {
  isPinned: boolean
  onRelease?(): void
}

/** Says that a field belongs to the person, and gives it back to the agents. */
export function PinBadge({ isPinned, onRelease }: PinBadgeProps) {
  const { t } = useTranslation()
  if (!isPinned) return null
  return (
    <span className="text-secondary text-muted">
      ({t('taskDetails.fieldPinned')}
      {onRelease && (
        <>
          {' · '}
          <button
            type="button"
            onClick={onRelease}
            className="focus-ring touch-target rounded-control text-accent hover:underline"
          >
            {t('taskDetails.fieldUnpin')}
          </button>
        </>
      )}
      )
    </span>
  )
}

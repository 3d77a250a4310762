import { useMemo, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { orbLevel, readSessionLimits } from '../usage/index.ts'
import { Button, cn, Popover, PopoverContent, PopoverTrigger } from '../ui/index.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { ContextTiersModal } from './ContextTiersModal.tsx'
import { UsagePanel } from './UsagePanel.tsx'

/** How close the account of the next turn is to a limit. Grey until its provider says so. */
export function UsageOrb({ settings }: { settings: ComposerSettings }) {
  // The key drops what was shown of another account at once.
  return <AccountOrb key={`${settings.sessionId} ${settings.accountId}`} settings={settings} />
}

function AccountOrb({ settings }: { settings: ComposerSettings }) {
  const { t } = useTranslation()
  const { sessionId, accountId, providerId } = settings
  const reading = useMemo(() => readSessionLimits(sessionId), [sessionId])
  const { value } = useStore(reading)
  // After a change of account, the value may still be that of the one before.
  const overview = accountId === providerId ? value : undefined
  const percent = overview?.maxUsedPercent
  const [isOpen, setOpen] = useState(false)
  const [showsDetails, setShowsDetails] = useState(false)
  const [isCustomizing, setCustomizing] = useState(false)
  const label = percent === undefined ? t('usage.open') : t('usage.openAt', { percent: Math.round(percent) })
  return (
    <>
      <Popover
        open={isOpen}
        onOpenChange={(willBeOpen) => {
          setOpen(willBeOpen)
          if (willBeOpen) void reading.reload()
        }}
      >
        <PopoverTrigger asChild>
          <Button variant="ghost" size="sm" aria-label={label} className="w-control-sm px-0">
            <Ring percent={percent} />
          </Button>
        </PopoverTrigger>
        <PopoverContent
          aria-label={t('usage.open')}
          className="flex max-h-(--radix-popper-available-height) flex-col gap-4"
          // Its field would call a phone's keyboard, and most people only want to look.
          onOpenAutoFocus={(event) => {
            event.preventDefault()
            if (event.target instanceof HTMLElement) event.target.focus()
          }}
        >
          <UsagePanel
            limits={overview?.limits[0]}
            settings={settings}
            details={{ isOpen: showsDetails, onToggle: () => setShowsDetails(!showsDetails) }}
            onCustomizeTiers={() => {
              setOpen(false)
              setCustomizing(true)
            }}
          />
        </PopoverContent>
      </Popover>
      {isCustomizing && <ContextTiersModal settings={settings} onClose={() => setCustomizing(false)} />}
    </>
  )
}

const tones = { unknown: 'text-subtle', ok: 'text-success', warn: 'text-warning', critical: 'text-error' }

/** Closes as the limit fills, so that it speaks without its colour, too. */
function Ring({ percent }: { percent: number | undefined }) {
  const circle = { cx: 8, cy: 8, r: 6, fill: 'none', strokeWidth: 2 }
  return (
    <svg aria-hidden viewBox="0 0 16 16" className={cn('size-4 -rotate-90', tones[orbLevel(percent)])}>
      <circle {...circle} stroke="currentColor" opacity={percent === undefined ? 1 : 0.3} />
      {percent !== undefined && (
        <circle {...circle} stroke="currentColor" pathLength={100} strokeDasharray={`${Math.max(2, percent)} 100`} />
      )}
    </svg>
  )
}

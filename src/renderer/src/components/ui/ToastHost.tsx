import { X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/store.ts'
import { dismissToast, toastStore, type Toast } from '../../store/toasts.ts'
import { Button, IconButton } from './Button.tsx'
import { cn } from './cn.ts'

const maxVisible = 4

/**
 * Stands once in the page and shows what `pushToast` raises, in that order; the rest waits for room. It hangs below the
 * header strip, where it covers neither the composer nor an approval.
 */
export function ToastHost() {
  const toasts = useStore(toastStore)
  return (
    <div
      // A press here is none beside an open dialog, which would close it.
      onPointerDown={(event) => event.stopPropagation()}
      // Dialogs hide the page from assistive technology, but not its live regions.
      aria-live="polite"
      className="pointer-events-none fixed top-[calc(52px+env(safe-area-inset-top))] right-3 left-3 z-50 flex flex-col items-end gap-2"
    >
      {toasts.slice(0, maxVisible).map((toast) => (
        <ToastCard key={toast.id} toast={toast} />
      ))}
    </div>
  )
}

function ToastCard({ toast }: { toast: Toast }) {
  const { t } = useTranslation()
  const { id, title, description, action, durationMs = 6000 } = toast
  const [isHeld, setHeld] = useState(false)
  useEffect(() => {
    if (isHeld) return undefined
    const timer = setTimeout(() => dismissToast(id), durationMs)
    return () => clearTimeout(timer)
  }, [id, durationMs, isHeld])

  return (
    <output
      // Two lines are enough to notice it. Whoever points at it reads the rest, for as long as they like.
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      className="pointer-events-auto flex w-full max-w-90 animate-menu items-start gap-2 rounded-block border border-border bg-raised py-2 pr-1 pl-3 shadow-float"
    >
      <span className="min-w-0 flex-1 py-0.5">
        <span className={cn('block font-medium', isHeld ? 'wrap-anywhere' : 'truncate')}>{title}</span>
        {description && (
          <span
            className={cn(
              'text-secondary wrap-anywhere text-muted',
              isHeld ? 'block max-h-40 overflow-y-auto' : 'line-clamp-2',
            )}
          >
            {description}
          </span>
        )}
      </span>
      {action && (
        <Button
          size="sm"
          variant="secondary"
          onClick={() => {
            dismissToast(id)
            action.run()
          }}
          className="touch-target"
        >
          {action.label}
        </Button>
      )}
      <IconButton
        icon={X}
        size="sm"
        label={t('common.dismiss')}
        onClick={() => dismissToast(id)}
        className="touch-target size-6"
      />
    </output>
  )
}

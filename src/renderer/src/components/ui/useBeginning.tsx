import { useState, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from './Button.tsx'

/** More than this at once takes the page a while to draw. */
const LARGEST_STEP = 100

/**
 * For a long list within a page that scrolls, where it needs no second scroll bar: its beginning, and a button below that shows
 * more of it.
 */
export function useBeginning<Row>(rows: readonly Row[], first: number): { shown: readonly Row[]; more: ReactNode } {
  const { t } = useTranslation()
  const [limit, setLimit] = useState(first)
  const count = Math.min(rows.length - limit, limit * 4, LARGEST_STEP)
  const more = count > 0 && (
    <div>
      <Button variant="ghost" size="sm" className="-ml-2" onClick={() => setLimit(limit + count)}>
        {t('common.showMore', { count })}
      </Button>
    </div>
  )
  return { shown: rows.slice(0, limit), more }
}

import { memo, useEffect, useState } from 'react'
import { cn } from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import type { DiffLine } from './chatEvent.ts'

const looks = {
  add: { marker: '+', line: 'bg-success/12', mark: 'text-success' },
  del: { marker: '−', line: 'bg-error/12', mark: 'text-error' },
  context: { marker: ' ', line: 'text-muted', mark: '' },
}

/** So many are drawn quickly. The others follow while the person already reads. */
const LINES_AT_ONCE = 250

/**
 * Changed lines, for a place that scrolls. They are wrapped, so that blanks move nothing out of sight. Numbers and marks stay
 * behind when the text is copied.
 */
export function DiffBlock({ diff }: { diff: readonly DiffLine[] }) {
  const [drawn, setDrawn] = useState(LINES_AT_ONCE)
  useEffect(() => {
    if (drawn >= diff.length) return undefined
    const timer = setTimeout(() => setDrawn(drawn + LINES_AT_ONCE))
    return () => clearTimeout(timer)
  }, [drawn, diff.length])
  const hasNumbers = diff.some(({ oldLine, newLine }) => oldLine !== undefined || newLine !== undefined)
  const parts = Math.ceil(Math.min(drawn, diff.length) / LINES_AT_ONCE)
  return (
    <div className="py-1 font-mono text-code">
      {Array.from({ length: parts }, (_, index) => (
        <Lines key={index} diff={diff} from={index * LINES_AT_ONCE} hasNumbers={hasNumbers} />
      ))}
    </div>
  )
}

interface LinesProps {
  diff: readonly DiffLine[]
  from: number
  hasNumbers: boolean
}

const Lines = memo(function Lines({ diff, from, hasNumbers }: LinesProps) {
  return diff.slice(from, from + LINES_AT_ONCE).map(({ type, text, oldLine, newLine }, index) => (
    // oxlint-disable-next-line react/no-array-index-key -- a line has no other name than its place
    <div key={index} className={cn('flex whitespace-pre-wrap', looks[type].line)}>
      {hasNumbers && (
        <>
          <span className={numberLook}>{oldLine}</span>
          <span className={numberLook}>{newLine}</span>
        </>
      )}
      <span className={cn('w-7 shrink-0 text-center select-none', looks[type].mark)}>{looks[type].marker}</span>
      <span className="min-w-0 flex-1 pr-3 wrap-anywhere">{showHiddenCharacters(text.replace(/\r$/, '')) || ' '}</span>
    </div>
  ))
})

const numberLook = 'w-10 shrink-0 text-right text-subtle tabular-nums select-none'

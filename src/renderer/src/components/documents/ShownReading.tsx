import type { ReactNode } from 'react'
import { InlineError, Spinner } from '../ui/index.ts'

interface ShownReadingProps {
  error: string | null
  isRead: boolean
  onRetry(): unknown
  children?: ReactNode
}

/** A document once it has been read, or why it could not be. */
export function ShownReading({ error, isRead, onRetry, children }: ShownReadingProps) {
  if (error !== null) {
    return (
      <InlineError className="p-4" onRetry={onRetry}>
        {error}
      </InlineError>
    )
  }
  if (isRead) return <div className="flex h-full flex-col">{children}</div>
  return (
    // Most documents are there before anybody waits for them.
    <div className="grid h-full animate-[fade_180ms_400ms_both] place-items-center">
      <Spinner />
    </div>
  )
}

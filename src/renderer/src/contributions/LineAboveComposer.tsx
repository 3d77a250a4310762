import { type ReactNode } from 'react'
import { cn } from '../components/ui/index.ts'
import { contributed, type ComposerPlace } from './registry.ts'
import { Part } from './Part.tsx'
import { useAvailable } from './availability.ts'

interface LineAboveComposerProps extends ComposerPlace {
  /** More urgent than all that is contributed. */
  children?: ReactNode
  className?: string
}

/** Tells of one thing at a time, the most urgent first. */
export function LineAboveComposer({ children, className, ...place }: LineAboveComposerProps) {
  const lines = useAvailable(contributed().flatMap(({ composerLines }) => composerLines ?? [])).toSorted(
    (a, b) => (a.order ?? 0) - (b.order ?? 0),
  )
  return (
    // A line without anything to say draws nothing, so the first one that draws itself is shown.
    <div className={cn('[&>:not(:first-child)]:hidden', className)}>
      {children}
      {lines.map(({ Line }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the same lines as long as the page lives
        <Part key={index}>
          <Line {...place} />
        </Part>
      ))}
    </div>
  )
}

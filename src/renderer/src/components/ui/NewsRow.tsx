import type { ReactNode } from 'react'
import { Collapsible } from './Collapsible.tsx'
import { ScrollArea } from './ScrollArea.tsx'

interface NewsRowProps {
  id: string
  mark?: ReactNode
  name: string
  facts?: string
  /** A text as it was written. */
  children: ReactNode
}

/** One line of a conversation for something that has happened outside of any turn. It opens to all that is known of it. */
export function NewsRow({ id, mark, name, facts, children }: NewsRowProps) {
  return (
    <Collapsible
      id={id}
      header={
        <>
          {mark}
          <span className="truncate">{name}</span>
          {facts && (
            <span className="ml-auto max-w-1/2 shrink-0 truncate pl-2 text-secondary text-subtle tabular-nums">
              {facts}
            </span>
          )}
        </>
      }
    >
      <ScrollArea aria-label={name} className="max-h-96 px-3 py-2">
        <pre className="font-mono text-code wrap-anywhere whitespace-pre-wrap">{children}</pre>
      </ScrollArea>
    </Collapsible>
  )
}

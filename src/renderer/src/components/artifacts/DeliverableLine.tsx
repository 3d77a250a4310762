/*
 * Draws the row of one file that a tool has kept, with its icon chosen by MIME type, its name and
 * its time.
 */
import type { SessionDeliverable } from '@loomdesk/ipc/areas/deliverables'
import { formatWhen } from '../../i18n/format.ts'
import { documentIcon } from '../documents/documentKind.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { Icon, ListRow } from '../ui/index.ts'

interface DeliverableLineProps {
  deliverable: SessionDeliverable
  /**
   * True for the row that the Tab key reaches. The others get -1 and can still be focused by code.
   */
  isTabStop: boolean
  onOpen(): void
}

/** What a tool has kept. */
export function DeliverableLine({ deliverable, isTabStop, onOpen }: DeliverableLineProps) {
  // `createdAt` must be a valid time, as `toISOString` throws on any other.
  const { artifactId, name, mimeType, createdAt } = deliverable
  return (
    <div data-row={artifactId} className="mx-2">
      <ListRow tabIndex={isTabStop ? 0 : -1} onClick={onOpen} className="gap-2 pl-6">
        <Icon icon={documentIcon({ kind: 'file', mime: mimeType })} className="text-subtle" />
        <span className="min-w-0 flex-1 truncate">{showHiddenCharacters(name)}</span>
        <time dateTime={new Date(createdAt).toISOString()} className="shrink-0 text-secondary text-subtle tabular-nums">
          {formatWhen(createdAt)}
        </time>
      </ListRow>
    </div>
  )
}

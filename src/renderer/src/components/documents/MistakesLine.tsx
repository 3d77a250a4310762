/*
 * Shows how many mistakes a document has, as a line that unfolds into a list of them. Choosing an
 * entry hands its line number to the owner, which does the showing. The mistakes themselves come
 * from outside and are not changed here.
 */
import { useState } from 'react'
import type { LoomDocError } from '../../../../shared/loomDoc.ts'
import { useTranslation } from '../../i18n/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { ListRow } from '../ui/index.ts'
import { describeMistake } from './describeMistake.ts'

interface MistakesLineProps {
  mistakes: readonly LoomDocError[]
  /**
   * Gets the same number that the entry displays, taken from the mistake without any conversion.
   */
  onShowLine(line: number): void
}

/** Says where a document is not what documents are to be, once somebody asks. */
export function MistakesLine({ mistakes, onShowLine }: MistakesLineProps) {
  const { t } = useTranslation()
  // The list starts folded. Whether it is open does not depend on the mistakes, so it stays open
  // when others arrive while somebody corrects the document.
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="shrink-0 border-t border-border px-2 py-1">
      <DisclosureButton isOpen={isOpen} onClick={() => setOpen(!isOpen)}>
        <span className="text-muted">{t('documents.mistakeCount', { count: mistakes.length })}</span>
      </DisclosureButton>
      {isOpen && (
        <ul className="max-h-40 overflow-y-auto">
          {mistakes.map((mistake, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- a line can have the same mistake twice
            <li key={index}>
              <ListRow
                onClick={() => onShowLine(mistake.line)}
                className="h-auto min-h-control py-1 text-left -outline-offset-2"
              >
                <span className="w-10 shrink-0 text-right text-muted tabular-nums">{mistake.line}</span>
                <span className="min-w-0 wrap-anywhere">{describeMistake(mistake)}</span>
              </ListRow>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}

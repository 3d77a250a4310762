/*
 * Shows one sheet of a workbook as a grid, with tabs to choose another, a note when rows are left
 * out, and a bar for a problem in saving. The workbook made for the source holds the sheets, edits
 * and save state; this component subscribes to it and keeps only the index of the chosen sheet.
 * Until there are sheets, ShownReading takes the whole place.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { SaveProblemBar } from '../files/SaveProblemBar.tsx'
import { ListRow } from '../ui/index.ts'
import { SheetGrid } from './SheetGrid.tsx'
import { ShownReading } from './ShownReading.tsx'
import { workbookOf, type WorkbookSource } from './workbook.ts'

/** The sheets of a spreadsheet, one at a time. */
export function SpreadsheetEditor({ source, isReadOnly = false }: { source: WorkbookSource; isReadOnly?: boolean }) {
  const { t } = useTranslation()
  const workbook = useMemo(() => workbookOf(source), [source])
  const state = useStore(workbook)
  const [chosen, setChosen] = useState(0)
  // The hooks stand above this return because React needs the same ones on each render.
  if (state.kind !== 'sheets') {
    // Without a message, error is null and isRead is false, which ShownReading turns into the
    // spinner.
    const error = state.kind === 'failed' ? state.message : null
    return <ShownReading error={error} isRead={false} onRetry={() => workbook.refresh()} />
  }
  const { sheets, edits, problem } = state
  // The index can outlast its sheet: with chosen at 2 and two sheets left, sheets[2] is undefined
  // and the first one is shown.
  const sheet = sheets[chosen] ?? sheets[0]!
  // With 1000 rows here and a rowCount of 5000, the note below names both numbers.
  const isCut = sheet.rows.length < sheet.rowCount
  return (
    <div className="relative flex h-full flex-col">
      {state.isSaved && (
        <output className="pointer-events-none absolute right-4 bottom-12 z-40 animate-fade rounded-control border border-border bg-raised px-2 py-1 shadow-float">
          {t('documents.saved')}
        </output>
      )}
      <SheetGrid key={sheet.name} {...{ workbook, sheet, edits }} isReadOnly={isReadOnly || state.isReadOnly} />
      <div className="flex shrink-0 items-center gap-1 border-t border-border px-2 py-1 empty:hidden">
        {sheets.length > 1 && (
          <ul aria-label={t('documents.sheets')} className="flex min-w-0 gap-1 overflow-x-auto [scrollbar-width:none]">
            {sheets.map(({ name }, index) => (
              <li key={name} className="max-w-40 shrink-0">
                <ListRow aria-current={name === sheet.name || undefined} onClick={() => setChosen(index)}>
                  <span className="truncate">{name}</span>
                </ListRow>
              </li>
            ))}
          </ul>
        )}
        {isCut && (
          <span className="ml-auto max-w-1/2 shrink-0 truncate text-secondary text-muted">
            {t('documents.firstRows', { shown: sheet.rows.length, count: sheet.rowCount })}
          </span>
        )}
      </div>
      {problem && <SaveProblemBar document={workbook} problem={problem} onLeave={() => {}} onClose={() => {}} />}
    </div>
  )
}

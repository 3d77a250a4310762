/*
 * Puts the changes and the files of a session behind one switch. The choice is read from a store
 * of the session and written back through showCodeSide, and one table supplies both the options of
 * the switch and the component to draw.
 */
import type { ParseKeys } from 'i18next'
import { type ComponentType } from 'react'
import { lazyPiece } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { SegmentedControl } from '../ui/index.ts'
import { codeSideOf, showCodeSide, type CodeSide } from '../files/codeSide.ts'
import { FilesSide } from '../files/FilesSide.tsx'
import { useFollowedFiles } from '../files/useFollowedFiles.ts'

/**
 * A side gets nothing but the session's id and finds the rest itself.
 */
interface Side {
  id: CodeSide
  label: ParseKeys
  Page: ComponentType<{ sessionId: string }>
}

/** From left to right. */
const sides: readonly Side[] = [
  {
    id: 'changes',
    label: 'changes.side',
    Page: lazyPiece(async () => (await import('./ChangesPage.tsx')).ChangesPage),
  },
  { id: 'files', label: 'files.files', Page: FilesSide },
]

/** What is written in a session's folder: the changes of its agent, and the files. */
export function CodePanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  // Stands here and not in a side, so it runs whichever of them is shown.
  useFollowedFiles(sessionId)
  const chosen = useStore(codeSideOf(sessionId))
  // A choice without an entry in the table falls back to the first side, the changes.
  const { Page } = sides.find(({ id }) => id === chosen) ?? sides[0]!
  return (
    <div className="flex h-full flex-col">
      <div className="flex shrink-0 items-center px-3 pt-2 pb-1">
        <SegmentedControl
          label={t('files.side')}
          options={sides.map(({ id, label }) => ({ value: id, label: t(label) }))}
          value={chosen}
          onValueChange={(side) => showCodeSide(sessionId, side)}
        />
      </div>
      <div className="min-h-0 flex-1">
        <Page sessionId={sessionId} />
      </div>
    </div>
  )
}

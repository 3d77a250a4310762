import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { IconButton } from '../ui/index.ts'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'

interface PanelPageProps {
  title: string
  /** More than there is room for. */
  hint?: string
  /** Leads to all documents. */
  onBack(): void
  /** Stands behind the title. */
  tools?: ReactNode
  children: ReactNode
}

/** One document in the panel, in the place of the list. */
export function PanelPage({ title, hint = title, onBack, tools, children }: PanelPageProps) {
  const { t } = useTranslation()
  const view = useFocusOnShow()
  return (
    <div ref={view} className="flex h-full flex-col">
      <header className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-1.5 pointer-coarse:h-12">
        <IconButton icon={ArrowLeft} label={t('documents.all')} onClick={onBack} />
        <h2 tabIndex={-1} title={hint} className="min-w-0 flex-1 truncate font-medium outline-none">
          {showHiddenCharacters(title)}
        </h2>
        {tools}
      </header>
      {children}
    </div>
  )
}

import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton, Spinner } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { useSessionsError, useSessionsLoaded } from '../components/sessions/index.ts'
import { PanelCard } from './PanelCard.tsx'
import { SessionHeader } from './SessionHeader.tsx'
import type { Frame } from './useFrame.ts'

interface CenterPageProps {
  frame: Frame
  /** What stands first in the strip at the top when there is no sidebar. */
  wayBack: ReactNode
}

/** A view that the person has opened, else a session, or the place where a new one begins. */
export function CenterPage({ frame, wayBack }: CenterPageProps) {
  const { view, selected, draft, Session, NewSession } = frame
  if (view?.Page) return <ViewPage view={view} frame={frame} wayBack={wayBack} />
  if (selected) {
    return (
      <PanelCard
        header={
          <>
            {wayBack}
            <SessionHeader session={selected} />
          </>
        }
        className="[&>header]:border-b [&>header]:border-border"
      >
        {Session && <Session sessionId={selected.id} />}
      </PanelCard>
    )
  }
  return (
    <PanelCard header={wayBack}>
      <OnceListed>{NewSession && <NewSession key={draft?.openedAt} {...draft} />}</OnceListed>
    </PanelCard>
  )
}

function ViewPage({
  view,
  frame: { now, workbench },
  wayBack,
}: CenterPageProps & { view: NonNullable<Frame['view']> }) {
  const { t } = useTranslation()
  const { name, params, title, Column, Page } = view
  // On a phone the column is the page before this one.
  if (now.isPhone && Column && Object.keys(params).length === 0) return <Column />
  return (
    <PanelCard
      header={
        <>
          {!Column && wayBack}
          {Column && now.isPhone && (
            <IconButton icon={ArrowLeft} label={t('common.back')} onClick={() => workbench.openView(name, {})} />
          )}
          {title && <h1 className="truncate px-2 font-semibold">{t(title(params))}</h1>}
        </>
      }
      // On a phone, the header of a sub-page takes the place of this one.
      className="max-sm:has-data-sub-page:[&>header]:hidden"
    >
      {Page && <Page {...params} />}
    </PanelCard>
  )
}

/** Holds back what stands where there is no session, until it is known that there is none. */
function OnceListed({ children }: { children: ReactNode }) {
  const isLoaded = useSessionsLoaded()
  const error = useSessionsError()
  if (isLoaded || error !== null) return children
  return (
    <div className="grid h-full place-items-center">
      <Spinner />
    </div>
  )
}

import { formatError } from '@loomdesk/engine-shared/browser'
import { lazy, type ComponentType } from 'react'
import { InlineError, RenderErrorBoundary } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'

/**
 * A component that the page fetches when it is first shown: `lazyPiece(async () => (await import('./GitCard.tsx')).GitCard)`.
 * When it fails, it says so in its own place.
 */
export function lazyPiece<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const Piece = lazy(async () => ({ default: (await load()) as ComponentType<object> }))
  return function LazyPiece(props) {
    return (
      <RenderErrorBoundary Fallback={PieceError}>
        <Piece {...props} />
      </RenderErrorBoundary>
    )
  }
}

function PieceError({ error }: { error: unknown }) {
  const { t } = useTranslation()
  return <InlineError className="p-4">{t('renderError.part', { error: formatError(error) })}</InlineError>
}

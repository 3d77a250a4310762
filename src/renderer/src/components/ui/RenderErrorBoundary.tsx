import { formatError } from '@loomdesk/engine-shared/browser'
import { Component, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from './Button.tsx'

interface RenderErrorBoundaryProps {
  children: ReactNode
  /** For a part of a page. Without it the message stands for the whole page. */
  fallback?(error: unknown): ReactNode
}

/** When something inside cannot be drawn, says so and offers a way out, in place of an empty page. */
export class RenderErrorBoundary extends Component<RenderErrorBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {}

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } }
  }

  override render() {
    const { failure } = this.state
    const { children, fallback = drawPageError } = this.props
    return failure ? fallback(failure.error) : children
  }
}

const drawPageError = (error: unknown) => <RenderError error={error} />

function RenderError({ error }: { error: unknown }) {
  const { t } = useTranslation()
  return (
    <div role="alert" className="grid h-full min-h-80 place-content-center justify-items-start gap-2 p-6">
      <h1 className="text-title font-semibold">{t('renderError.title')}</h1>
      <p className="max-w-prose text-pretty text-muted">{t('renderError.description')}</p>
      <details className="max-w-prose">
        <summary className="focus-ring flex min-h-control items-center rounded-control text-muted">
          {t('renderError.details')}
        </summary>
        <p className="font-mono text-code wrap-anywhere">{formatError(error)}</p>
      </details>
      <Button className="mt-2" onClick={() => location.reload()}>
        {t('renderError.reload')}
      </Button>
    </div>
  )
}

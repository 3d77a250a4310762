import { formatError } from '@loomdesk/engine-shared/browser'
import type { ReactNode } from 'react'
import { InlineError, RenderErrorBoundary } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'

/** Something contributed among others. When it cannot be drawn, it says so in its own place. */
export function Part({ children }: { children: ReactNode }) {
  return <RenderErrorBoundary fallback={drawPartError}>{children}</RenderErrorBoundary>
}

const drawPartError = (error: unknown) => <PartError error={error} />

function PartError({ error }: { error: unknown }) {
  const { t } = useTranslation()
  return <InlineError className="p-4">{t('renderError.part', { error: formatError(error) })}</InlineError>
}

import { formatError } from '@loomdesk/engine-shared/browser'
import type { ReactNode } from 'react'
import { Button, InlineError, RenderErrorBoundary } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'

/** Something contributed among others. When it cannot be drawn, it says so in its own place. */
export function Part({ children }: { children: ReactNode }) {
  return <RenderErrorBoundary fallback={drawPartError}>{children}</RenderErrorBoundary>
}

const drawPartError = (error: unknown) => <PartError error={error} />

function PartError({ error }: { error: unknown }) {
  const { t } = useTranslation()
  return (
    <InlineError
      className="p-4"
      action={
        // An update may have replaced what the part consists of.
        <Button size="sm" variant="secondary" onClick={() => location.reload()}>
          {t('renderError.reload')}
        </Button>
      }
    >
      {t('renderError.part', { error: formatError(error) })}
    </InlineError>
  )
}

import type { ArtifactAppearance, ArtifactScope } from '@loomdesk/ipc/areas/artifacts'
import { CopyPlus } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, IconButton, InlineError, Select, useAttempt } from '../ui/index.ts'
import { SwatchPicker } from '../ui/SwatchPicker.tsx'
import { designsOf } from './artifactFolder.ts'
import type { OpenArtifact, ShownArtifact } from './openArtifact.ts'

const colors = [
  ['#245b91', 'blue'],
  ['#306450', 'green'],
  ['#655181', 'violet'],
  ['#98631b', 'amber'],
  ['#ab493f', 'coral'],
  ['#454c59', 'graphite'],
] as const

interface DesignBarProps {
  view: ArtifactScope
  /** Without one, what is chosen is for all that is new. */
  artifact?: { open: OpenArtifact; shown: ShownArtifact }
}

/** Design and accent colour. On an artifact they are tried first, and change nothing until they are applied. */
export function DesignBar({ view, artifact }: DesignBarProps) {
  const { t } = useTranslation()
  const { ask } = useWorkbench()
  const reading = designsOf(view)
  const { value: listing, error: unread } = useStore(reading)
  const { isBusy, error, attempt } = useAttempt()
  const tried = artifact?.shown.tried
  const designId = tried?.designId ?? (artifact ? artifact.shown.artifact.designId : listing?.effectiveId) ?? ''
  const isKnown = listing?.designs.some(({ id }) => id === designId) ?? false
  const color = (artifact ? artifact.shown.color : listing?.color) ?? null

  const choose = async (look: Omit<ArtifactAppearance, 'designId'> & { designId?: string | null }) => {
    if (artifact) {
      await artifact.open.try(look as ArtifactAppearance)
    } else {
      await invoke('designs:preference', look)
      await reading.reload()
    }
  }
  const apply = async ({ open, shown }: NonNullable<DesignBarProps['artifact']>) => {
    await invoke('artifacts:applyDesign', { ...open.place, expectedDigest: shown.artifact.digest, ...shown.tried })
    await open.try(undefined)
  }
  const create = async () => {
    const name = await ask({ title: t('artifacts.newTemplate'), label: t('artifacts.templateName') })
    if (!name?.trim()) return
    await attempt(async () => {
      const current = isKnown ? { designId } : {}
      const copy = await invoke('designs:copy', { ...current, name: name.trim(), color })
      await choose({ designId: copy.id })
    })
  }

  return (
    <div className="flex shrink-0 flex-col gap-3 border-b border-border px-3 pt-1 pb-3">
      <div className="flex items-center gap-1">
        <Select
          data-autofocus
          aria-label={artifact ? t('artifacts.design') : t('artifacts.designOfNew')}
          className="min-w-0 flex-1"
          disabled={!listing || isBusy}
          value={isKnown ? designId : ''}
          options={[
            // It keeps its look when its design is gone, and cannot go back to having none.
            ...(isKnown && artifact
              ? []
              : [{ value: '', label: artifact ? t('artifacts.ownLook') : t('artifacts.plain') }]),
            ...(listing?.designs ?? []).map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={({ target: { value } }) => void attempt(() => choose({ designId: value || null }))}
        />
        <IconButton
          icon={CopyPlus}
          label={t('artifacts.newTemplate')}
          disabled={!listing || isBusy}
          onClick={() => void create()}
        />
      </div>
      <SwatchPicker
        isDark
        value={color}
        swatches={[
          { value: null, label: t('artifacts.color.none') },
          ...colors.map(([value, name]) => ({ value, label: t(`artifacts.color.${name}`) })),
        ]}
        onChange={(value) => void attempt(() => choose({ ...tried, color: value }))}
      />
      {(error ?? unread) && <InlineError>{error ?? unread}</InlineError>}
      {artifact && tried && (
        <div className="flex flex-wrap items-center gap-2">
          <span className="mr-auto text-secondary text-muted">{t('artifacts.onlyTried')}</span>
          <Button size="sm" variant="secondary" onClick={() => void attempt(() => artifact.open.try(undefined))}>
            {t('common.cancel')}
          </Button>
          <Button size="sm" disabled={isBusy} onClick={() => void attempt(() => apply(artifact))}>
            {t('artifacts.apply')}
          </Button>
        </div>
      )}
    </div>
  )
}

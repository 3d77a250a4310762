/*
 * Offers the designs and accent colours, for an open artifact or as the preference for new ones.
 * Each choice goes through `choose`. With an artifact it is handed to `open.try` and comes back in
 * `shown.tried`, until Apply or Cancel ends the trial. Without one it is stored at once, and the
 * list of designs is read again to show it.
 */
import type { ArtifactAppearance, ArtifactScope } from '@loomdesk/ipc/areas/artifacts'
import { CopyPlus } from 'lucide-react'
import { useRef } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, tellFailure, useStore } from '../../store/index.ts'
import { Button, IconButton, InlineError, Select, useAttempt } from '../ui/index.ts'
import { SwatchPicker } from '../ui/SwatchPicker.tsx'
import { designsOf } from './artifactFolder.ts'
import type { OpenArtifact, ShownArtifact } from './openArtifact.ts'

/**
 * The second part is the end of a translation key; `as const` keeps it a literal, so that the key
 * built from it stays exact.
 */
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
  /** The open artifact. Without one, the person chooses the design of new artifacts. */
  artifact?: { open: OpenArtifact; shown: ShownArtifact }
}

/** Design and accent colour. On an artifact they are tried first, and change nothing until they are applied. */
export function DesignBar({ view, artifact }: DesignBarProps) {
  const { t } = useTranslation()
  const { ask } = useWorkbench()
  const reading = designsOf(view)
  const { value: listing, error: unread } = useStore(reading)
  const { isBusy, error, attempt } = useAttempt()
  const select = useRef<HTMLSelectElement>(null)
  // Undefined while nothing is being tried, and then Cancel and Apply are not shown.
  const tried = artifact?.shown.tried
  // The tried design comes first, then the artifact's own or the effective default. If just a
  // colour is tried, say '#ab493f' on an artifact with design 'd1', the result is still 'd1'.
  const designId = tried?.designId ?? (artifact ? artifact.shown.artifact.designId : listing?.effectiveId) ?? ''
  // False while the list is being read, and for a design that is no longer in it. The select then
  // shows its empty entry.
  const isKnown = listing?.designs.some(({ id }) => id === designId) ?? false
  const color = (artifact ? artifact.shown.color : listing?.color) ?? null

  // A `designId` of null means no design and is meant for new artifacts. On an artifact the empty
  // entry is there just while it is the chosen one, so picking it causes no change, and the cast
  // below holds.
  const choose = async (look: Omit<ArtifactAppearance, 'designId'> & { designId?: string | null }) => {
    if (artifact) {
      await artifact.open.try(look as ArtifactAppearance)
    } else {
      await invoke('designs:preference', look)
      // The select takes its value from this list, so without the reload it would go on showing
      // the former choice.
      await reading.reload()
    }
  }
  // People try colours faster than the answers arrive, so only the last choice counts.
  const pick = (look: Parameters<typeof choose>[0]) => void tellFailure(choose(look), t('artifacts.actionFailed'))
  // `shown` is what was on screen at the click, so its trial can still be read after it has been
  // applied. The toast names a design; a trial of a colour alone ends without one.
  const apply = async ({ open, shown }: NonNullable<DesignBarProps['artifact']>) => {
    await open.apply(shown)
    const design = listing?.designs.find(({ id }) => id === shown.tried?.designId)
    if (design) pushToast({ title: t('artifacts.applyDesignDone', { name: design.name }) })
  }
  // If the work fails, the buttons stay for another try and the focus is left where it is.
  const end = async (work: () => Promise<void>) => {
    // The buttons disappear with the preview, so the focus moves to the list of designs.
    if (await attempt(work)) select.current?.focus()
  }
  const create = async () => {
    const name = await ask({ title: t('artifacts.newTemplate'), label: t('artifacts.templateName') })
    // A cancelled question and a name of spaces both end here, before anything is created.
    if (!name?.trim()) return
    await attempt(async () => {
      // The copy starts from the design now chosen, also from one that is just being tried. If
      // that one is not in the list, no id is sent and the colour alone goes along.
      const current = isKnown ? { designId } : {}
      const copy = await invoke('designs:copy', { ...current, name: name.trim(), color })
      // The new design is chosen at once: tried on an artifact, or made the preference. If this
      // fails, the copy exists all the same.
      await choose({ designId: copy.id })
    })
  }

  // A new colour is sent together with the rest of the trial, so a tried design stays. A new
  // design is sent alone, without the colour tried before.
  return (
    <div className="flex shrink-0 flex-col gap-3 border-b border-border px-3 pt-1 pb-3">
      <div className="flex items-center gap-1">
        <Select
          ref={select}
          aria-label={artifact ? t('artifacts.design') : t('artifacts.designOfNew')}
          className="min-w-0 flex-1"
          disabled={!listing}
          value={isKnown ? designId : ''}
          options={[
            // An artifact whose design was deleted keeps its look. One with a design cannot go back to having none.
            ...(isKnown && artifact
              ? []
              : [{ value: '', label: artifact ? t('artifacts.ownLook') : t('artifacts.plain') }]),
            ...(listing?.designs ?? []).map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={({ target: { value } }) => pick({ designId: value || null })}
        />
        <IconButton
          icon={CopyPlus}
          label={t('artifacts.newTemplate')}
          disabled={!listing || isBusy}
          onClick={() => void create()}
        />
      </div>
      <div className="flex min-h-control-sm flex-wrap items-center justify-between gap-2">
        <SwatchPicker
          isDark
          value={color}
          swatches={[
            { value: null, label: t('artifacts.color.none') },
            ...colors.map(([value, name]) => ({ value, label: t(`artifacts.color.${name}`) })),
          ]}
          onChange={(value) => pick({ ...tried, color: value })}
        />
        {artifact && tried && (
          <div className="ml-auto flex gap-2">
            <Button size="sm" variant="secondary" onClick={() => void end(() => artifact.open.try(undefined))}>
              {t('common.cancel')}
            </Button>
            <Button size="sm" disabled={isBusy} onClick={() => void end(() => apply(artifact))}>
              {t('artifacts.apply')}
            </Button>
          </div>
        )}
      </div>
      {(error ?? unread) && <InlineError>{error ?? unread}</InlineError>}
    </div>
  )
}

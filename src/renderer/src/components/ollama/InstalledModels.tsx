/*
 * Shows the models of one server as a list, with a dialog for the details of one model and another
 * that asks before a model is removed. The list itself belongs to the caller: loading, unloading
 * and removing are sent over IPC, and their effect shows here once new models come in through the
 * props. Two local states hold the model whose dialog is open. A timer asks the caller to reload
 * after the earliest expiry, so that a model which has left the memory does not stay marked as
 * loaded.
 */
import type { OllamaModel } from '@loomdesk/ipc/areas/ollama'
import { SMALL_CONTEXT_TOKENS } from '@loomdesk/ipc/constants/ollama'
import { CloudUpload, Trash2, TriangleAlert, Wrench } from 'lucide-react'
import { useEffect, useState } from 'react'
import { formatModelSize, formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { Button, ConfirmModal, EmptyState, Icon, IconButton, useAttempt } from '../ui/index.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
import { ModelDetails } from './ModelDetails.tsx'

/** A model leaves the memory without a word, a while after its last answer. */
const MIN_RELOAD_MS = 30_000

interface InstalledModelsProps {
  providerId: string
  models: readonly OllamaModel[]
  /**
   * The result is ignored, but the function should keep its identity between renders: the timer
   * effect depends on it, and a new function each time would start the wait over.
   */
  onReload(): unknown
  onExplore(): void
}

/** What stands on the server's shelf: first what is in memory, then the rest by name. */
export function InstalledModels({ providerId, models, onReload, onExplore }: InstalledModelsProps) {
  const { t } = useTranslation()
  // Holds the model as it was when its row was opened. A later reload of the list does not
  // exchange it.
  const [shown, setShown] = useState<OllamaModel>()
  // Being set is what opens the confirmation, and clearing it closes the dialog again. It must be
  // set before the dialog can name the model, hence the fallbacks for name and size below.
  const [removed, setRemoved] = useState<OllamaModel>()
  // A model that is not loaded or has no expiry gives Date.parse(''), which is NaN. NaN > 0 is
  // false, so such entries drop out here and cannot turn the minimum below into NaN.
  const expiries = models.map(({ loaded }) => Date.parse(loaded?.expiresAt ?? '')).filter((time) => time > 0)
  // With no expiry left, Math.min() without arguments gives Infinity, which the effect takes as
  // nothing to wait for.
  const nextExpiry = Math.min(...expiries)
  // Depends on the earliest expiry as a number and not on the models, so a reload that brings the
  // same expiry leaves a running timer alone.
  useEffect(() => {
    if (nextExpiry === Infinity) return undefined
    // One second is added so that the server has let go of the model by the time it is asked. An
    // expiry in 5 minutes waits 301,000 ms, while one in 10 seconds would give 11,000 ms and is
    // raised to 30,000. The lower bound also keeps an expiry that already lies in the past from
    // causing reloads in quick succession.
    const timer = setTimeout(onReload, Math.max(nextExpiry - Date.now() + 1000, MIN_RELOAD_MS))
    // Without this, an old timer would still fire after the expiry has changed or the list has
    // left the page.
    return () => clearTimeout(timer)
  }, [nextExpiry, onReload])

  // Stands below the hooks, which have to run in the same order on every render, whether or not
  // there are models.
  if (models.length === 0) {
    return (
      <EmptyState
        className="px-0"
        title={t('ollama.noModels')}
        description={t('ollama.noModelsHint')}
        action={<Button onClick={onExplore}>{t('ollama.explore')}</Button>}
      />
    )
  }
  // toSorted makes a copy, as the array in the props is readonly. If b is loaded and a is not, 1 -
  // 0 gives 1 and b goes first. If both are alike, the 0 lets the names decide.
  const sorted = models.toSorted(
    (a, b) => Number(Boolean(b.loaded)) - Number(Boolean(a.loaded)) || a.name.localeCompare(b.name),
  )
  return (
    <>
      <ul className="divide-y divide-border rounded-block border border-border bg-surface px-4">
        {sorted.map((model) => (
          <li key={model.name} className="py-3">
            <ModelRow
              providerId={providerId}
              model={model}
              onShow={() => setShown(model)}
              onRemove={() => setRemoved(model)}
            />
          </li>
        ))}
      </ul>
      {shown && <ModelDetails providerId={providerId} model={shown} onClose={() => setShown(undefined)} />}
      <ConfirmModal
        open={removed !== undefined}
        onOpenChange={() => setRemoved(undefined)}
        destructive
        title={t('ollama.removeTitle', { name: removed?.name })}
        description={t('ollama.removeHint', { size: formatModelSize(removed?.sizeBytes ?? 0) })}
        confirmLabel={t('ollama.remove')}
        cancelLabel={t('common.cancel')}
        onConfirm={() =>
          removed &&
          void tellFailure(invoke('ollama:remove', { providerId, model: removed.name }), t('ollama.notRemoved'))
        }
      />
    </>
  )
}

interface ModelRowProps {
  providerId: string
  model: OllamaModel
  onShow(): void
  onRemove(): void
}

function ModelRow({ providerId, model, onShow, onRemove }: ModelRowProps) {
  const { t } = useTranslation()
  const { isBusy, attempt } = useAttempt()
  const { name, sizeBytes, details, contextLength, capabilities, remoteHost, loaded } = model
  // Compares with false on purpose: when the capabilities are not known, the optional call gives
  // undefined and no warning appears. A known list without 'tools', even an empty one, does warn.
  const lacksTools = capabilities?.includes('tools') === false
  // Entries that do not apply become false or undefined and are filtered out before joining, so no
  // stray separators remain. The size is left out for a model that runs on another host and for a
  // size of 0.
  const facts = [
    details.parameterSize,
    details.quantizationLevel,
    remoteHost === undefined && sizeBytes > 0 && formatModelSize(sizeBytes),
    contextLength !== undefined && t('ollama.holds', { tokens: contextLength }),
  ]
  // Whether the model is loaded at the time of rendering decides the direction, and the channel
  // and the failure text must agree on it. The button is disabled while the attempt is busy, so
  // the same row cannot send a second request meanwhile.
  const move = () =>
    void attempt(() =>
      tellFailure(
        invoke(loaded ? 'ollama:unload' : 'ollama:load', { providerId, model: name }),
        t(loaded ? 'ollama.notUnloaded' : 'ollama.notLoaded', { name }),
      ),
    )
  // A remote model gets no button for loading, since it runs on another host. At most one of the
  // last two warnings shows: the one about a small context is skipped if the model already lacks
  // tools.
  return (
    <OpenRow
      name={name}
      onOpen={onShow}
      actions={
        <>
          {remoteHost === undefined && (
            <Button size="sm" variant="secondary" className="relative" disabled={isBusy} onClick={move}>
              {t(isBusy ? (loaded ? 'ollama.unloading' : 'ollama.loading') : loaded ? 'ollama.unload' : 'ollama.load')}
            </Button>
          )}
          <IconButton icon={Trash2} label={t('ollama.removeNamed', { name })} className="relative" onClick={onRemove} />
        </>
      }
    >
      <span className="block text-secondary text-muted tabular-nums">{facts.filter(Boolean).join(' · ')}</span>
      {loaded && (
        <span className="block text-secondary text-success tabular-nums">
          {t('ollama.inMemory', { size: formatModelSize(loaded.vramBytes) })}
          {loaded.contextLength !== undefined && ` · ${t('ollama.reads', { tokens: loaded.contextLength })}`}
          {loaded.expiresAt && ` · ${t('ollama.until', { time: formatEnd(Date.parse(loaded.expiresAt)) })}`}
        </span>
      )}
      {remoteHost !== undefined && (
        <span className="flex items-start gap-1 text-secondary text-warning">
          <Icon icon={CloudUpload} size="sm" className="mt-px" />
          {t('ollama.runsElsewhere', { host: remoteHost })}
        </span>
      )}
      {lacksTools && (
        <span className="flex items-start gap-1 text-secondary text-warning">
          <Icon icon={Wrench} size="sm" className="mt-px" />
          {t('ollama.knowsNoTools')}
        </span>
      )}
      {!lacksTools && contextLength !== undefined && contextLength < SMALL_CONTEXT_TOKENS && (
        <span className="flex items-start gap-1 text-secondary text-warning">
          <Icon icon={TriangleAlert} size="sm" className="mt-px" />
          {t('ollama.holdsLittle')}
        </span>
      )}
    </OpenRow>
  )
}

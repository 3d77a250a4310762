import type { ModelSource, OllamaModel, PullProgress } from '@loomdesk/ipc/areas/ollama'
import { BookmarkPlus, Download } from 'lucide-react'
import { useState } from 'react'
import { formatModelSize } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { Button, Icon, IconButton, Select } from '../ui/index.ts'
import { findRepository, isSameModel } from './modelNames.ts'
import { modelCatalog } from './modelSources.ts'
import { NameCheck } from './NameCheck.tsx'
import { useDelayedAnswer } from './useDelayedAnswer.ts'
import { useModelExists } from './useModelExists.ts'

interface NamedModelProps {
  source: ModelSource
  /** What the person has typed or chosen. */
  name: string
  models: readonly OllamaModel[]
  pulls: readonly PullProgress[]
  onPull(model: string): void
}

/** Says what is known of the model that the person has named, before anything of it is loaded. */
export function NamedModel({ source, name, models, pulls, onPull }: NamedModelProps) {
  const { t } = useTranslation()
  const { value: catalog = [] } = useStore(modelCatalog)
  const isHub = source.search !== 'none'
  const repository = isHub ? findRepository(name, source.host) : undefined
  const quantizations = useQuantizations(repository)
  const [chosen, setChosen] = useState<{ repository: string; label: string }>()
  const label = chosen && chosen.repository === repository ? chosen.label : ''
  const whole = label ? `${name.trim()}:${label}` : name
  // On a hub, every model has an owner and so a slash in its name. Anything else is a word to search.
  const check = useModelExists(source.id, isHub && !whole.includes('/') ? '' : whole)
  if (check.kind === 'idle') return null

  const model = check.kind === 'known' ? check.fullName : whole.trim()
  const isMissing = check.kind === 'checking' || (check.kind === 'known' && !check.exists)
  const isInstalled = models.some((installed) => isSameModel(installed.name, model))
  const isOnItsWay = pulls.some((pull) => isSameModel(pull.model, model))
  const isKept = catalog.some((entry) => entry.name === model)
  const keep = async () => {
    const size = check.kind === 'known' && check.sizeBytes
    const sizeLabel = size ? formatModelSize(size) : undefined
    modelCatalog.publish(await invoke('ollama:catalogAdd', { name: model, sizeLabel }))
  }
  return (
    <div className="flex min-h-control flex-wrap items-center gap-x-3 gap-y-2">
      <output className="min-w-0 flex-1 basis-60">
        <NameCheck check={check} />
      </output>
      {quantizations.length > 0 && (
        <Select
          aria-label={t('ollama.quantization')}
          value={label}
          options={[
            { value: '', label: t('ollama.usualQuantization') },
            ...quantizations.map((value) => ({ value, label: value })),
          ]}
          onChange={(event) => setChosen({ repository: repository!, label: event.target.value })}
        />
      )}
      {!isMissing && (
        <div className="flex items-center gap-1">
          {!isKept && (
            <IconButton
              icon={BookmarkPlus}
              label={t('ollama.keep')}
              onClick={() => void tellFailure(keep(), t('ollama.catalogNotChanged'))}
            />
          )}
          {/* Enter in the field presses it, too. */}
          <Button type="submit" disabled={isOnItsWay} onClick={() => onPull(model)}>
            <Icon icon={Download} />
            {t(isInstalled ? 'ollama.update' : 'ollama.download')}
          </Button>
        </div>
      )}
    </div>
  )
}

/** In which sizes a hub has the model. None while that is not known, and then its usual one is taken. */
function useQuantizations(repository: string | undefined): readonly string[] {
  // Errors are not shown here: the check of the name reports them.
  const answer = useDelayedAnswer(repository, () => invoke('ollama:quantizations', { repo: repository! }))
  return (answer?.key === repository && answer?.value) || []
}

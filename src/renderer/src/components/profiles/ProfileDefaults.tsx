/*
 * Edits the default models for the main agent, the helper and the describing of pictures. Each row
 * reads a config value, shows it in a `ModelSelect` and writes a pick straight back, with no save
 * step. A damaged value is shown as an error, and picking anew replaces it. The vision model is
 * also checked through `model:capabilities`, and what is wrong with it appears under its row.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { useModelOptions } from '../providers/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { InlineError } from '../ui/index.ts'
import { ModelSelect } from './ModelSelect.tsx'
import { nameModel } from './nameModel.ts'

/** The models that work where nobody has chosen one. */
export function ProfileDefaults() {
  const { t } = useTranslation()
  // Either a fixed model or a mode by which one is found. The fourth item of the result tells that
  // the stored value is damaged.
  const [primary, setPrimary, , isPrimaryDamaged] = useConfigValue('models.primaryAgent')
  const [auxiliary, setAuxiliary, , isAuxiliaryDamaged] = useConfigValue('models.auxiliaryAgent')
  // Read but not written here. It counts only as long as `models.auxiliaryAgent` has no value.
  const [older, , , isOlderDamaged] = useConfigValue('models.auxiliary')
  const [vision, setVision, , isVisionDamaged] = useConfigValue('models.visionAuxiliaryAgent')
  const visionProblem = useVisionProblem(vision)
  // Damage to the older value matters only where it would be used, that is without a newer one.
  const isHelperDamaged = isAuxiliaryDamaged || (!auxiliary && isOlderDamaged)
  // The newer value wins over the older. Undefined, when neither is set or the value is damaged,
  // leaves the select without a model.
  const helper = isHelperDamaged ? undefined : (auxiliary ?? older)
  return (
    <SectionCard title={t('profiles.defaultsTitle')}>
      <SettingRow label={t('profiles.primary')} hint={t('profiles.primaryHint')}>
        <ModelSelect
          label={t('profiles.primary')}
          model={primary?.mode === 'fixed' ? primary : undefined}
          others={(['most_used', 'most_recent'] as const).map((mode) => ({
            label: t(`profiles.primaryModes.${mode}`),
            isCurrent: primary?.mode === mode,
            onPick: () => setPrimary({ mode }),
          }))}
          onPick={(model) => setPrimary({ mode: 'fixed', ...toPair(model) })}
        />
        {isPrimaryDamaged && <InlineError className="mt-2">{t('settings.valueDamaged')}</InlineError>}
      </SettingRow>
      <SettingRow label={t('profiles.auxiliary')} hint={t('profiles.auxiliaryHint')}>
        <ModelSelect
          label={t('profiles.auxiliary')}
          model={helper && 'modelId' in helper ? helper : undefined}
          others={[
            {
              label: t('profiles.auxiliarySession'),
              isCurrent: !isHelperDamaged && (!helper || !('modelId' in helper)),
              // Stored as a value of its own rather than by clearing the setting, because without
              // one the older setting would apply again.
              onPick: () => setAuxiliary({ mode: 'session' }),
            },
          ]}
          onPick={(model) => setAuxiliary({ mode: 'fixed', ...toPair(model) })}
        />
        {isHelperDamaged && <InlineError className="mt-2">{t('settings.valueDamaged')}</InlineError>}
      </SettingRow>
      <SettingRow label={t('profiles.vision')} hint={t('profiles.visionHint')}>
        <ModelSelect
          label={t('profiles.vision')}
          model={vision ?? undefined}
          others={[
            { label: t('profiles.visionNone'), isCurrent: !vision && !isVisionDamaged, onPick: () => setVision(null) },
          ]}
          onPick={(model) => setVision(toPair(model))}
        />
        {isVisionDamaged && <InlineError className="mt-2">{t('settings.valueDamaged')}</InlineError>}
        {visionProblem && <InlineError className="mt-2">{visionProblem}</InlineError>}
      </SettingRow>
    </SectionCard>
  )
}

/**
 * Drops everything else that the picker's option carries, so that only the two ids are stored.
 */
const toPair = ({ providerId, modelId }: ModelOption) => ({ providerId, modelId })

/**
 * `blind` means the model is known but takes no images, `unknown` that nothing is known of it, and
 * `failed` that the question itself failed, with the error in `detail`.
 */
type VisionProblem = { reason: 'blind' | 'failed' | 'unknown'; detail?: string }

/** Why the model could not describe pictures. */
function useVisionProblem(model: { providerId: string; modelId: string } | null | undefined): string | undefined {
  const { t } = useTranslation()
  const { options, isGone } = useModelOptions()
  // Kept together with the id it was made for, so that the verdict on one model is not shown for
  // the next while its own answer is pending.
  const [judged, setJudged] = useState<{ id: string; problem: VisionProblem | undefined }>()
  const { providerId = '', modelId = '' } = model ?? {}
  const id = `${providerId}/${modelId}`
  useEffect(() => {
    // Without a model there is nothing to ask.
    if (modelId === '') return undefined
    // Turned false by the cleanup when the model changes or the component goes away, so a late
    // answer is dropped.
    let isCurrent = true
    const judge = async () => {
      const problem = await findVisionProblem(providerId, modelId)
      if (isCurrent) setJudged({ id, problem })
    }
    void judge()
    return () => {
      isCurrent = false
    }
  }, [id, providerId, modelId])
  // The field for the missing model shows that already.
  if (!model || isGone(model) || judged?.id !== id || !judged.problem) return undefined
  // `detail` is set only for `failed`; the other two reasons pass undefined.
  const { reason, detail } = judged.problem
  return t(`profiles.visionProblem.${reason}`, { model: nameModel(options, model), detail })
}

/**
 * Resolves to undefined when the model can take images. A failed call becomes a problem to show
 * rather than a rejection, which `judge` does not handle.
 */
async function findVisionProblem(providerId: string, modelId: string): Promise<VisionProblem | undefined> {
  try {
    const { known, capabilities } = await invoke('model:capabilities', { providerId, modelId })
    // Comes before the look at the capabilities, so a model nobody knows is not reported as blind.
    if (!known) return { reason: 'unknown' }
    return capabilities.includes('images') ? undefined : { reason: 'blind' }
  } catch (error) {
    return { reason: 'failed', detail: formatError(error) }
  }
}

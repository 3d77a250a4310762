import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { readDraft, updateDraft } from '../sessions/sessionDrafts.ts'
import { addImages, readImages } from '../attachments/imageIntake.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { useSessionDraft } from './useSessionDraft.ts'

/** The images of a draft. `error` says why one of the last batch was not taken. */
export function useImages(draftId: string, { providerId, modelId }: ComposerSettings) {
  const { t } = useTranslation()
  const { images } = useSessionDraft(draftId)
  const [error, setError] = useState<string | null>(null)
  return {
    images,
    error,
    clearError: () => setError(null),
    remove: (index: number) => updateDraft(draftId, { images: images.toSpliced(index, 1) }),
    async attach(files: readonly File[]) {
      setError(null)
      if (modelId && (await rejectsImages(modelId, providerId))) {
        setError(t('composer.imageModelUnsupported', { model: modelId }))
        return
      }
      const read = await readImages(files)
      const added = addImages(readDraft(draftId).images, read)
      updateDraft(draftId, { images: added.images })
      setError(added.refusal ? t(added.refusal.key, { ...added.refusal }) : null)
    },
  }
}

/**
 * Whether neither the model nor another one that describes images to it takes any, or its provider takes nothing but text.
 * False as well when it cannot be told.
 */
async function rejectsImages(modelId: string, providerId: string | undefined): Promise<boolean> {
  try {
    if (providerId && !(await invoke('provider:capabilities', { providerId })).attachments) return true
    const { known, capabilities } = await invoke('model:capabilities', { modelId, providerId })
    if (!known || capabilities.includes('images')) return false
    return !(await invoke('config:get', { key: 'models.visionAuxiliaryAgent' }))
  } catch {
    return false
  }
}

import { useDraft } from '../../store/index.ts'
import type { ModelFields } from './modelFields.ts'

interface ModelDraft {
  /** The model as it was when the person began to change it. */
  stored: ModelFields
  fields: ModelFields
}

interface ModelPlace {
  providerId: string
  id: string
}

/** What a person has typed about a model. It stays while they look at something else. */
export function useModelDraft(place: ModelPlace, stored: ModelFields) {
  const { value, write, end } = useDraft<ModelDraft>(`model ${place.providerId} ${place.id}`, {
    stored,
    fields: stored,
  })
  const lastEdited = useLastEditedModel()
  return {
    ...value,
    write(fields: ModelFields) {
      write({ ...value, fields })
      if (lastEdited.value?.providerId !== place.providerId || lastEdited.value.id !== place.id) lastEdited.write(place)
    },
    end() {
      end()
      lastEdited.end()
    },
  }
}

/** Where people go on who have looked at something else. */
export const useLastEditedModel = () => useDraft<ModelPlace | undefined>('last edited model', undefined)

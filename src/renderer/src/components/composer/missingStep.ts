import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { providerList, useModelOptions } from '../providers/index.ts'

/** What has to be done before anything can be sent. */
export interface MissingStep {
  /** Why, in a sentence. */
  reason: string
  label: string
  run(): void
}

interface FirstRun {
  hasFolder: boolean
  openProviders(): void
  chooseFolder(): void
}

/** One at a time: a model first, then a folder. Nothing when a session can begin. */
export function useMissingStep({ hasFolder, openProviders, chooseFolder }: FirstRun): MissingStep | undefined {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const hasModels = options.some(({ hidden }) => !hidden)
  const hasProviders = Boolean(useStore(providerList).value?.length)

  if (!hasModels) {
    const step = hasProviders ? 'checkProvider' : 'addProvider'
    return { reason: t(`firstRun.${step}.reason`), label: t(`firstRun.${step}.label`), run: openProviders }
  }
  if (hasFolder) return undefined
  return { reason: t('firstRun.chooseFolder.reason'), label: t('firstRun.chooseFolder.label'), run: chooseFolder }
}

import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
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
  /** With an id, at that provider. */
  openProviders(id?: string): void
  /** Shows what the person's own servers have, and could have. */
  openModels(): void
  chooseFolder(): void
}

/** What a session needs before it can begin: a model first, then a folder. Nothing when it can begin. */
export function useMissingStep({
  hasFolder,
  openProviders,
  openModels,
  chooseFolder,
}: FirstRun): MissingStep | undefined {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const hasModels = options.some(({ hidden }) => !hidden)
  const { value: providers = [] } = useStore(providerList)

  if (!hasModels) {
    const subscription = providers.find(({ authMode, hasApiKey }) => authMode === 'oauth-native' && !hasApiKey)
    // People sign in on the computer whose browser is at hand.
    if (subscription && !isRemoteClient) {
      const { id, name } = subscription
      return {
        reason: t('signInProblem.missing', { name }),
        label: t('signIn.begin'),
        run: () => openProviders(id),
      }
    }
    const areOwnServers = providers.length > 0 && providers.every(({ type }) => type === 'ollama')
    const step = areOwnServers ? 'getModel' : providers.length > 0 ? 'checkProvider' : 'addProvider'
    const run = areOwnServers ? openModels : () => openProviders()
    return { reason: t(`firstRun.${step}.reason`), label: t(`firstRun.${step}.label`), run }
  }
  if (hasFolder) return undefined
  return { reason: t('firstRun.chooseFolder.reason'), label: t('firstRun.chooseFolder.label'), run: chooseFolder }
}

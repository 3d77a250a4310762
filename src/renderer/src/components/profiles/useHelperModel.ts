import type { Settings } from '@loomdesk/ipc'
import { useConfigValue } from '../../store/index.ts'

/**
 * Whether there is a model for what the application asks on its own account. What could not be read is not taken for
 * something that nobody has chosen: nothing counts as configured then.
 */
export function useHelperModel(): { isConfigured: boolean; isLoading: boolean } {
  const [auxiliary, , ...auxiliaryReading] = useConfigValue('models.auxiliaryAgent')
  const [older, , ...olderReading] = useConfigValue('models.auxiliary')
  const [primary, , ...primaryReading] = useConfigValue('models.primaryAgent')
  const [last, , ...lastReading] = useConfigValue('chat.lastModel')
  const readings = [auxiliaryReading, olderReading, primaryReading, lastReading]
  const isRead = readings.every(([isLoaded, hasFailed]) => isLoaded && !hasFailed)
  return {
    isConfigured: isRead && hasHelperModel({ auxiliary, older, primary, last }),
    isLoading: readings.some(([isLoaded]) => !isLoaded),
  }
}

interface Choices {
  auxiliary: Settings['models.auxiliaryAgent'] | undefined
  older: Settings['models.auxiliary'] | undefined
  primary: Settings['models.primaryAgent'] | undefined
  last: Settings['chat.lastModel'] | undefined
}

/** Where each session asks its own model, that is the main agent's, else the one that was last chosen by hand. */
function hasHelperModel({ auxiliary, older, primary, last }: Choices): boolean {
  if (auxiliary?.mode === 'fixed' || (!auxiliary && older)) return true
  return primary?.mode === 'fixed' || last !== undefined
}

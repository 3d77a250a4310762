import { SESSION_EFFORT_PREFERENCE_KEY } from '@loomdesk/ipc'
import type { ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import { EffortSelection } from '@loomdesk/ipc/areas/session'
import { z } from 'zod'
import { clampSelection } from '../../shared/effortScale.ts'
import { getConfig, mutateConfig } from '../platform/index.ts'

const Preferences = z.record(z.string(), EffortSelection)

/** The effort last chosen with a provider, fitted to what a model offers. Nothing means that the model decides. */
export function getSessionEffort(
  providerId: string,
  support: ReasoningSupport | undefined,
): EffortSelection | undefined {
  const selection = readPreferences(getConfig(SESSION_EFFORT_PREFERENCE_KEY)).get(providerId)
  return selection && support && clampSelection(selection, support)
}

/** Remembers the effort for the next session with the provider. */
export async function setSessionEffort(providerId: string, selection: EffortSelection): Promise<void> {
  await mutateConfig((config) => {
    const preferences = readPreferences(config[SESSION_EFFORT_PREFERENCE_KEY]).set(providerId, selection)
    config[SESSION_EFFORT_PREFERENCE_KEY] = Object.fromEntries(preferences)
  })
}

function readPreferences(stored: unknown): Map<string, EffortSelection> {
  return new Map(Object.entries(Preferences.safeParse(stored).data ?? {}))
}

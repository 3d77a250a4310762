import {
  DEFAULT_MODE_CONFIG_KEY,
  DEFAULT_SESSION_MODE,
  resolveNewSessionMode,
  SESSION_EFFORT_PREFERENCE_KEY,
  SESSION_MODEL_PREFERENCE_KEY,
} from '@loomdesk/ipc/page'
import type { EffortSelection, ModelOption, SessionMode } from '@loomdesk/ipc'
import { useState, useSyncExternalStore } from 'react'
import { clampSelection } from '../../../../shared/effortScale.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { useConfigValue, useModelOptions, useSessions } from '../../store/index.ts'
import { SharedReading } from '../../store/sharedReading.ts'
import { messageOf } from './sendError.ts'

/** How the next turn runs: the same for a session and for one that does not exist yet. */
export interface TurnSettings {
  mode: SessionMode
  providerId?: string
  modelId?: string
  /** Without fields the model decides. */
  effort: EffortSelection
  /** A change is on its way. */
  switching: boolean
  /** Why the last change was refused. */
  error: string | null
  setMode(mode: SessionMode): void
  setModel(providerId: string, modelId: string): void
  setEffort(effort: EffortSelection): void
}

/** Shows what the session's record says, and changes it at once. */
export function useSessionTurnSettings(sessionId: string): TurnSettings {
  const session = useSessions().find(({ id }) => id === sessionId)
  const [{ changes, error }, setState] = useState<{ changes: number; error: string | null }>({
    changes: 0,
    error: null,
  })
  const apply = async (change: Promise<void>) => {
    setState(({ changes }) => ({ changes: changes + 1, error: null }))
    let error: string | null = null
    try {
      await change
    } catch (failure) {
      error = messageOf(failure)
    }
    setState((state) => ({ changes: state.changes - 1, error: error ?? state.error }))
  }
  const { mode = DEFAULT_SESSION_MODE, providerId, modelId, thinking, reasoningEffort } = session ?? {}
  return {
    mode,
    providerId,
    modelId,
    effort: { thinking, reasoningEffort },
    switching: changes > 0,
    error,
    setMode: (mode) => void apply(invoke('session:setMode', { sessionId, mode })),
    setModel: (providerId, modelId) => void apply(invoke('session:setModel', { sessionId, providerId, modelId })),
    setEffort: (effort) => void apply(invoke('session:setEffort', { sessionId, ...effort })),
  }
}

/**
 * The settings of the next session. What nobody chose is shown as the main process will choose it; `chosenEffort` is
 * there only when somebody did.
 */
export function useDraftTurnSettings() {
  const { options } = useModelOptions()
  const automatic = useSyncExternalStore(defaultModel.subscribe, defaultModel.getState)
  const [configuredMode] = useConfigValue<SessionMode>(DEFAULT_MODE_CONFIG_KEY, DEFAULT_SESSION_MODE)
  const [efforts] = useConfigValue<Record<string, EffortSelection>>(SESSION_EFFORT_PREFERENCE_KEY, {})
  const [chosenModel, setChosenModel] = useState<{ providerId: string; modelId: string }>()
  const [chosenMode, setChosenMode] = useState<SessionMode>()
  const [chosenEffort, setChosenEffort] = useState<EffortSelection>()

  const { providerId, modelId } = chosenModel ?? automatic.value ?? {}
  const option = findModel(options, providerId, modelId)
  const mode = chosenMode ?? resolveNewSessionMode(option?.defaultMode, configuredMode)
  const usualEffort = providerId === undefined ? undefined : efforts[providerId]
  const settings: TurnSettings = {
    mode,
    providerId,
    modelId,
    effort: chosenEffort ?? (usualEffort && option?.reasoning && clampSelection(usualEffort, option.reasoning)) ?? {},
    switching: false,
    error: chosenModel ? null : automatic.error,
    setMode: setChosenMode,
    setModel(providerId, modelId) {
      setChosenModel({ providerId, modelId })
      // The mode of the new model, or the usual one, holds again.
      setChosenMode(undefined)
      const support = findModel(options, providerId, modelId)?.reasoning
      if (chosenEffort && support) setChosenEffort(clampSelection(chosenEffort, support) ?? {})
      // Only a suggestion for the next time, which a phone may not change.
      invoke('config:set', { key: SESSION_MODEL_PREFERENCE_KEY, value: { providerId, modelId } }).catch(() => {})
    },
    setEffort: setChosenEffort,
  }
  return { settings, chosenEffort, createFields: { mode, providerId, modelId } }
}

// Read again when models change, since the first provider may just have come.
const defaultModel = new SharedReading<ModelOption | null>({
  read: () => invoke('session:defaultModel'),
  follow: (onChange) =>
    onEvent(({ kind }) => {
      if (kind === 'provider-models-updated') onChange()
    }),
})

export function findModel(options: readonly ModelOption[], providerId?: string, modelId?: string) {
  return options.find((option) => option.providerId === providerId && option.modelId === modelId)
}

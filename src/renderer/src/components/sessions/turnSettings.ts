import { formatError } from '@loomdesk/engine-shared/browser'
import { DEFAULT_SESSION_MODE, resolveNewSessionMode } from '@loomdesk/ipc/page'
import type { SessionMode } from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { EffortSelection } from '@loomdesk/ipc/areas/session'
import { useState } from 'react'
import { clampSelection } from '../../../../shared/effortScale.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useConfigValue, useStore } from '../../store/index.ts'
import { followModels, useModelOptions } from '../providers/index.ts'
import { useSession } from './AppStoreProvider.tsx'

/** How the next turn runs: the same for a session and for one that does not exist yet. */
export interface ComposerSettings {
  mode: SessionMode
  providerId?: string
  modelId?: string
  /** Without fields the model decides. */
  effort: EffortSelection
  /** The service answers sooner, and takes more of the person's plan for it. */
  fastMode: boolean
  /** In US dollars. Without an amount there is no limit. */
  spendLimitUsd?: number
  /** In tokens. Without a number, as much as the model takes. */
  contextWindow?: number
  /** Whether several agents do the tasks of the plan. */
  ultraMode: boolean
  /** Absent for a session that does not exist yet, as the next two. */
  sessionId?: string
  /** The provider that the main process knows of, also while another choice is on its way there. */
  accountId?: string
  spentUsd?: number
  /** Why the last change was refused. */
  error: string | null
  setMode(mode: SessionMode): void
  setModel(providerId: string, modelId: string): void
  setEffort(effort: EffortSelection): void
  setFastMode(enabled: boolean): void
  setSpendLimit(usd: number | undefined): void
  setContextWindow(tokens: number | undefined): void
  setUltraMode(isOn: boolean): void
}

type Values = Pick<
  ComposerSettings,
  'mode' | 'providerId' | 'modelId' | 'effort' | 'fastMode' | 'spendLimitUsd' | 'contextWindow' | 'ultraMode'
>

/** What the session's record says. A change is written at once, and shown until the record has it or it was refused. */
export function useSessionTurnSettings(sessionId: string): ComposerSettings {
  const session = useSession(sessionId)
  const [changes, setChanges] = useState<readonly Partial<Values>[]>([])
  const [error, setError] = useState<string | null>(null)
  const apply = async (values: Partial<Values>, write: Promise<void>) => {
    setChanges((others) => [...others, values])
    setError(null)
    try {
      await write
    } catch (failure) {
      setError(formatError(failure))
    }
    setChanges((all) => all.filter((change) => change !== values))
  }
  const { mode = DEFAULT_SESSION_MODE, providerId, modelId, thinking, reasoningEffort } = session ?? {}
  return {
    sessionId,
    accountId: providerId,
    spentUsd: session?.spentUsd,
    mode,
    providerId,
    modelId,
    effort: { thinking, reasoningEffort },
    fastMode: session?.fastMode ?? false,
    spendLimitUsd: session?.spendLimitUsd,
    contextWindow: session?.contextWindow,
    ultraMode: session?.ultraMode ?? false,
    ...changes.reduce((all, change) => ({ ...all, ...change }), {}),
    error,
    setMode: (mode) => void apply({ mode }, invoke('session:setMode', { sessionId, mode })),
    setModel: (providerId, modelId) =>
      void apply({ providerId, modelId }, invoke('session:setModel', { sessionId, providerId, modelId })),
    setEffort: (effort) => void apply({ effort }, invoke('session:setEffort', { sessionId, ...effort })),
    setFastMode: (fastMode) =>
      void apply({ fastMode }, invoke('session:setFastMode', { sessionId, enabled: fastMode })),
    setSpendLimit: (spendLimitUsd) =>
      void apply({ spendLimitUsd }, invoke('session:setSpendLimit', { sessionId, spendLimitUsd })),
    setContextWindow: (contextWindow) =>
      void apply({ contextWindow }, invoke('session:setContextWindow', { sessionId, contextWindow })),
    setUltraMode: (ultraMode) =>
      void apply({ ultraMode }, invoke('session:setUltraMode', { sessionId, enabled: ultraMode })),
  }
}

/**
 * The settings of the next session. What nobody chose is shown as the main process will choose it. `prepare` gives a new
 * session what nobody can say when it is made.
 */
export function useDraftTurnSettings() {
  const { options } = useModelOptions()
  const automatic = useStore(defaultModel)
  const [configuredMode] = useConfigValue('defaultMode', DEFAULT_SESSION_MODE)
  const [efforts] = useConfigValue('session.effortPreference', {})
  const [chosenModel, setChosenModel] = useState<{ providerId: string; modelId: string }>()
  const [chosenMode, setChosenMode] = useState<SessionMode>()
  const [chosenEffort, setChosenEffort] = useState<EffortSelection>()
  const [isFast, setFastMode] = useState(false)
  const [spendLimitUsd, setSpendLimit] = useState<number>()
  const [contextWindow, setContextWindow] = useState<number>()
  const [ultraMode, setUltraMode] = useState(false)

  const { providerId, modelId } = chosenModel ?? automatic.value ?? {}
  const option = findModel(options, providerId, modelId)
  const mode = chosenMode ?? resolveNewSessionMode(option?.defaultMode, configuredMode)
  const fastMode = isFast && option?.hasFastMode === true
  const usualEffort = providerId === undefined ? undefined : efforts[providerId]
  const settings: ComposerSettings = {
    mode,
    providerId,
    modelId,
    spendLimitUsd,
    contextWindow,
    fastMode,
    ultraMode,
    effort: chosenEffort ?? (usualEffort && option?.reasoning && clampSelection(usualEffort, option.reasoning)) ?? {},
    error: chosenModel ? null : automatic.error,
    setMode: setChosenMode,
    setModel(providerId, modelId) {
      setChosenModel({ providerId, modelId })
      // The mode of the new model, or the usual one, holds again.
      setChosenMode(undefined)
      setContextWindow(undefined)
      const support = findModel(options, providerId, modelId)?.reasoning
      if (chosenEffort && support) setChosenEffort(clampSelection(chosenEffort, support))
      // Only a suggestion for the next time, which a phone may not change.
      invoke('config:set', { key: 'chat.lastModel', value: { providerId, modelId } }).catch(() => {})
    },
    setEffort: setChosenEffort,
    setFastMode,
    setSpendLimit,
    setContextWindow,
    setUltraMode,
  }
  return {
    settings,
    async prepare(sessionId: string) {
      if (option?.reasoning && chosenEffort) await invoke('session:setEffort', { sessionId, ...chosenEffort })
      if (fastMode) await invoke('session:setFastMode', { sessionId, enabled: true })
    },
    createFields: { mode, providerId, modelId, spendLimitUsd, contextWindow, ultraMode },
  }
}

// Read again when models change, since the first provider may just have come.
const defaultModel = new SharedReading<ModelOption | null>({
  read: () => invoke('session:defaultModel'),
  follow: followModels,
})

export function findModel(options: readonly ModelOption[], providerId?: string, modelId?: string) {
  return options.find((option) => option.providerId === providerId && option.modelId === modelId)
}

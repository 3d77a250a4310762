import { formatError } from '@loomdesk/engine-shared'
import type { Setting } from '@loomdesk/ipc'
import { auxiliaryAgent, olderAuxiliaryAgent } from '@loomdesk/ipc/areas/provider'
import type { ConfigStore } from '../platform/index.ts'
import { AskOnceError } from './askOnce.ts'

interface ModelPair {
  providerId: string
  modelId: string
}

/** The model that the person has chosen for what the application asks on its own account. Its provider may be gone by now. */
export function readAuxiliaryModel(config: ConfigStore): ModelPair | undefined {
  const selection = readValid(config, auxiliaryAgent)
  if (!selection) return readValid(config, olderAuxiliaryAgent) ?? undefined
  if (selection.mode !== 'fixed') return undefined
  const { mode: _, ...model } = selection
  return model
}

function readValid<Value>(config: ConfigStore, setting: Setting<string, Value>): Value {
  try {
    return config.get(setting)
  } catch (error) {
    throw new AskOnceError('no-auxiliary-model', formatError(error), { cause: error })
  }
}

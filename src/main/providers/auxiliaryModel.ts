import { formatError } from '@loomdesk/engine-shared'
import type { Setting } from '@loomdesk/ipc'
import { auxiliaryAgent, lastModel, olderAuxiliaryAgent, primaryAgent } from '@loomdesk/ipc/areas/provider'
import type { ConfigStore } from '../platform/index.ts'
import { AskOnceError } from './askOnce.ts'

interface ModelPair {
  providerId: string
  modelId: string
}

/**
 * The model for what the application asks on its own account. Unless the person chose one, it is the model fixed for new
 * sessions, else the one last chosen by hand. It may be gone by now.
 */
export function readAuxiliaryModel(config: ConfigStore): ModelPair | undefined {
  const chosen = readChosenAuxiliaryModel(config)
  if (chosen) return chosen
  const primary = config.get(primaryAgent)
  return primary.mode === 'fixed' ? toPair(primary) : config.get(lastModel)
}

/** Nothing unless the person has chosen one for this work alone. */
export function readChosenAuxiliaryModel(config: ConfigStore): ModelPair | undefined {
  const selection = readValid(config, auxiliaryAgent)
  if (selection) return selection.mode === 'fixed' ? toPair(selection) : undefined
  return readValid(config, olderAuxiliaryAgent) ?? undefined
}

function toPair({ providerId, modelId }: ModelPair): ModelPair {
  return { providerId, modelId }
}

function readValid<Value>(config: ConfigStore, setting: Setting<string, Value>): Value {
  try {
    return config.get(setting)
  } catch (error) {
    throw new AskOnceError('no-auxiliary-model', formatError(error), { cause: error })
  }
}

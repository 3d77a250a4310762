import type { ProfileModel } from '@loomdesk/ipc/areas/profile'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { findModel } from '../sessions/turnSettings.ts'

/** A model that has gone, or is left to the session in part, is called by what the profile says of it. */
export function nameModel(options: readonly ModelOption[], { providerId, modelId }: ProfileModel): string {
  return findModel(options, providerId, modelId)?.label ?? modelId ?? providerId ?? ''
}

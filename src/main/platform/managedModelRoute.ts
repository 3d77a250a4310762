import { allowedModels, gatewayPolicy } from '@loomdesk/ipc/areas/organizationPolicy'
import type { ConfigStore } from './configStore.ts'

/** The provider and model that really answer for a model of the organisation. Without a list of models none does. */
export function resolveManagedModelRoute(
  providerId: string,
  modelId: string,
  config: Pick<ConfigStore, 'get'>,
): { providerId: string; modelId: string } {
  const models = config.get(allowedModels)
  if (!models) throw new Error('Managed model grants are unavailable.')
  if (!models.includes(modelId)) throw new Error(`Model "${modelId}" is denied by managed policy.`)

  const gateway = config.get(gatewayPolicy)
  const route = gateway?.routes.find(({ model }) => model === modelId)
  if (!gateway || !route) return { providerId, modelId }
  if (!Object.hasOwn(gateway.credentialRefs, route.providerId) || !gateway.credentialRefs[route.providerId]) {
    throw new Error(`Managed gateway route for "${modelId}" has no credential reference.`)
  }
  return { providerId: route.providerId, modelId: route.targetModel }
}

import type { ModelHandler, ProviderConfig } from '@loomdesk/engine-shared'

/** Makes a handler, or answers nothing where the gateway should do it. */
export type HandlerFactory = (config: ProviderConfig) => ModelHandler | undefined | Promise<ModelHandler | undefined>

const factories = new Map<string, HandlerFactory>()

/** Lets an extension speak to a provider in its own way. */
export function registerHandler(providerId: string, factory: HandlerFactory): void {
  factories.set(providerId, factory)
}

export function hasRegisteredHandler(providerId: string): boolean {
  return factories.has(providerId)
}

export async function getRegisteredHandlerAsync(
  providerId: string,
  config: ProviderConfig,
): Promise<ModelHandler | undefined> {
  return factories.get(providerId)?.(config)
}

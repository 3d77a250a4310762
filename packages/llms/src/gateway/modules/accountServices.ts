import { resolveConfig, resolveMode } from '../../oauth/ocaConfig.ts'
import { createOpenAICompatibleProvider } from './openAiCompatible.ts'
import { type ProviderModuleFactory, readStringOption } from './providerModule.ts'

/** The account service refuses the request because of what the person has, or has not, subscribed to. */
abstract class TarvoSubscriptionError extends Error {
  readonly statusCode = 403
  readonly providerId: string

  constructor(message: string, providerId: string) {
    super(message)
    this.providerId = providerId
  }
}

class TarvoOrgIndividualInferenceSubscriptionError extends TarvoSubscriptionError {
  override readonly name = 'TarvoOrgIndividualInferenceSubscriptionError'

  constructor(providerId: string) {
    super(
      'A subscription of your own does not pay for what you do in an organisation. Choose your personal account.',
      providerId,
    )
  }
}

class TarvoNotSubscribedError extends TarvoSubscriptionError {
  override readonly name = 'TarvoNotSubscribedError'

  constructor(providerId: string) {
    super('Your account has no subscription for these models.', providerId)
  }
}

/** The models that a person's account service offers. */
export const createTarvoProvider: ProviderModuleFactory = async (settings, context) => {
  const endpoint = await createOpenAICompatibleProvider(settings, context)
  return {
    model(modelId, hooks) {
      const send = hooks?.fetch ?? settings.fetch ?? fetch
      return endpoint.model(modelId, {
        ...hooks,
        async fetch(input, init) {
          const response = await send(input, init)
          await handleTarvoResponseError(response, context.provider.id)
          return response
        },
      })
    },
  }
}

async function handleTarvoResponseError(response: Response, providerId: string): Promise<void> {
  if (response.status !== 403) return
  const body = await response
    .clone()
    .text()
    .catch(() => '')
  if (/organi[sz]ation.*individual.*subscription|individual.*subscription.*organi[sz]ation/is.test(body)) {
    throw new TarvoOrgIndividualInferenceSubscriptionError(providerId)
  }
  if (/not subscribed|no (?:active )?subscription|subscription (?:is )?required/i.test(body)) {
    throw new TarvoNotSubscribedError(providerId)
  }
}

/** OCA has its models at two addresses, and a key is good at that of the environment in which the person has signed in. */
export const createOcaProvider: ProviderModuleFactory = (settings, context) => {
  const { baseUrl } = resolveConfig()[resolveMode(readStringOption(settings, 'mode'))]
  return createOpenAICompatibleProvider({ ...settings, baseUrl: settings.baseUrl || baseUrl }, context)
}

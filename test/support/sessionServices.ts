/** The model of a pretend provider, as a new session names it. */
export const MODEL = { providerId: 'a', modelId: 'pretend-large' }

/** The settings of somebody who has that provider. Each turn costs something, which changes its session once more. */
export function describeProvider(baseUrl: string) {
  const { providerId: id, modelId } = MODEL
  const modelPricing = { [modelId]: { pricing: { input: 1, output: 1 } } }
  return { providers: [{ id, type: 'openai-compatible', name: 'A', baseUrl, models: [modelId], modelPricing }] }
}

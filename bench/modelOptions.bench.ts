/*
 * Times the listing of 10,000 model options, from 20 providers with 500 models each, against a
 * copy of the same list through JSON. The configuration is on disk before the store is made that
 * works from it. The very first listing is timed alone and appears only in the detail, while the
 * value is the median of 50 later ones that take turns with the copies.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ConfigStore } from '../src/main/platform/index.ts'
import { ProviderStore } from '../src/main/providers/index.ts'
import { createMemorySecretStore } from '../src/main/secrets/index.ts'
import { type Measurement, time, timeByTurns } from './measure.ts'

const PROVIDERS = 20
const MODELS = 500
const ROUNDS = 50

export const title = 'Model pickers'

/** What it costs to open a model picker with very many models. */
export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-model-options-'))
  try {
    writeFileSync(join(folder, 'config.json'), JSON.stringify({ providers: describeProviders() }))
    const providers = new ProviderStore({
      config: new ConfigStore(join(folder, 'config.json')),
      secrets: createMemorySecretStore(),
      dataDir: folder,
    })
    const firstMs = await time(() => providers.listModelOptions())
    // This list is not timed. It is the input of each copy, so the baseline handles the same
    // options that a listing returns.
    const options = providers.listModelOptions()
    const { listing, copying } = await timeByTurns(ROUNDS, {
      listing: () => providers.listModelOptions(),
      copying: () => JSON.parse(JSON.stringify(options)) as unknown,
    })
    return [
      {
        name: `the options of ${PROVIDERS} providers with ${MODELS} models each`,
        value: listing,
        unit: 'ms',
        baseline: { name: 'their copy as JSON', value: copying },
        goal: { under: 20 },
        detail: `The first list after the start takes ${firstMs.toFixed(0)} ms.`,
      },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

function describeProviders() {
  return Array.from({ length: PROVIDERS }, (_, provider) => {
    // Every fifth id leaves out the provider's number, so 100 of the 500 ids are the same at all
    // 20 providers: model 5 is "anthropic/claude-opus-5" everywhere, while model 6 is
    // "maker-6/model-0" at provider 0 only.
    const models = Array.from({ length: MODELS }, (_, model) =>
      model % 5 === 0 ? `anthropic/claude-opus-${model}` : `maker-${model}/model-${provider}`,
    )
    // Gives every model an entry, so that no option goes without a name, a context window or its
    // reasoning levels.
    const forEach = <Value>(value: Value) => Object.fromEntries(models.map((model) => [model, value]))
    return {
      id: `provider-${provider}`,
      type: 'openai-compatible',
      name: `Provider ${provider}`,
      models,
      modelDisplayNames: forEach('A model with a name'),
      reportedModelContextWindows: forEach(200_000),
      reportedModelReasoning: forEach({ effortLevels: ['low', 'high'], canDisableThinking: true }),
    }
  })
}

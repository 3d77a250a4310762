/*
 * Reads the models file and checks it in two stages, first the envelope and then each provider
 * entry on its own. A bad entry is lost alone, while a file that is missing, damaged or of another
 * version gives an empty list of providers instead of an exception.
 */
import { readJsonInPlace } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

/**
 * Unknown fields pass through a loose object, but a known field of a wrong type fails the check.
 */
const StoredModelSchema = z.looseObject({
  id: z.string().optional(),
  name: z.string().optional(),
  maxTokens: z.number().optional(),
  contextWindow: z.number().optional(),
  maxInputTokens: z.number().optional(),
  capabilities: z.array(z.string()).optional(),
  supportsVision: z.boolean().optional(),
  supportsAttachments: z.boolean().optional(),
  supportsReasoning: z.boolean().optional(),
})
export type StoredModel = z.infer<typeof StoredModelSchema>

const StoredProviderEntrySchema = z.looseObject({
  provider: z
    .looseObject({
      name: z.string().optional(),
      baseUrl: z.string().optional(),
      defaultModelId: z.string().optional(),
      protocol: z.string().optional(),
      client: z.string().optional(),
      modelsSourceUrl: z.string().optional(),
      capabilities: z.array(z.string()).optional(),
    })
    .optional(),
  models: z.record(z.string(), StoredModelSchema).optional(),
})
/** A provider that a person has declared, or models for one that exists. */
export type StoredProviderEntry = z.infer<typeof StoredProviderEntrySchema>

/**
 * The entries stay unchecked at this stage; a typed record would reject the whole file for one bad
 * entry.
 */
const StoredModelsFileEnvelopeSchema = z.looseObject({
  version: z.literal(1),
  providers: z.record(z.string(), z.unknown()),
})

export interface ModelsFile {
  version: 1
  providers: Record<string, StoredProviderEntry>
}

/** Without what cannot be read. People write the file by hand, so it is never changed here. */
function parseModelsFile(input: unknown): ModelsFile {
  const { data } = StoredModelsFileEnvelopeSchema.safeParse(input)
  const entries = Object.entries(data?.providers ?? {}).flatMap(([id, entry]) => {
    const parsed = StoredProviderEntrySchema.safeParse(entry)
    // With `broken: 7` beside a valid entry, only `broken` disappears. One invalid model is enough
    // to drop its whole provider.
    return parsed.success ? [[id, parsed.data] as const] : []
  })
  return { version: 1, providers: Object.fromEntries(entries) }
}

export function readModelsFileSync(path: string): ModelsFile {
  const reading = readJsonInPlace(path)
  return parseModelsFile(reading.state === 'read' ? reading.value : undefined)
}

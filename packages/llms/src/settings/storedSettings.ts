/*
 * Describes the settings file and checks it on reading and saving. Both schemas come from one
 * description and differ in how strictly they take the reasoning effort: saving accepts the known
 * levels only, reading any string. Unknown fields pass through both, so that saving does not drop
 * them.
 */
import { z } from 'zod'
import type { SavedProviderSettings } from '../config/providerSettings.ts'

const EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const

/** What other versions and programs have added stays in every object. */
function describeSettings(effort: z.ZodType<string>) {
  // Must be an object if present, but what is in it is not checked.
  const options = z.record(z.string(), z.unknown()).optional()
  return z.looseObject({
    provider: z.string().trim().min(1),
    model: z.string().optional(),
    apiKey: z.string().optional(),
    baseUrl: z.string().optional(),
    headers: z.record(z.string(), z.string()).optional(),
    timeoutMs: z.number().positive().optional(),
    reasoning: z
      .looseObject({
        enabled: z.boolean().optional(),
        effort: effort.optional(),
        budgetTokens: z.int().positive().optional(),
      })
      .optional(),
    modelCatalog: options,
    auth: z
      .looseObject({
        accessToken: z.string().optional(),
        refreshToken: z.string().optional(),
        accountId: z.string().optional(),
        expiresAt: z.number().optional(),
        apiKey: z.string().optional(),
      })
      .optional(),
    capabilities: z.array(z.string()).optional(),
    protocol: z.string().optional(),
    client: z.string().optional(),
    region: z.string().optional(),
    apiLine: z.string().optional(),
    openRouterProviderSorting: z.string().optional(),
    useCrossRegionInference: z.boolean().optional(),
    useGlobalInference: z.boolean().optional(),
    aws: options,
    gcp: options,
    azure: options,
    oca: options,
    sap: options,
    codex: options,
    claudeCode: options,
    opencode: options,
    geminiCli: options,
    antigravity: options,
  })
}

/**
 * Throws on saving for an effort such as "extreme", which the schema for the whole file would let
 * through.
 */
export const ProviderSettingsSchemaTyped: z.ZodType<SavedProviderSettings> = describeSettings(z.enum(EFFORTS))

/** All that is stored about the providers of one person. */
export interface StoredProviderSettings {
  /**
   * The key is the provider's id as the check leaves it, without surrounding blanks.
   */
  providers: Record<string, { settings: SavedProviderSettings; updatedAt: string; tokenSource: string }>
  lastUsedProvider?: string
}

/**
 * An entry without a tokenSource counts as "manual", but one without updatedAt makes the whole
 * file invalid, and so does a missing providers object.
 */
export const StoredProviderSettingsSchema: z.ZodType<StoredProviderSettings> = z.looseObject({
  providers: z.record(
    z.string(),
    z.looseObject({
      // A level that a newer version has stored is no reason to sign everybody out.
      settings: describeSettings(z.string()),
      updatedAt: z.string(),
      tokenSource: z.string().default('manual'),
    }),
  ),
  lastUsedProvider: z.string().optional(),
})

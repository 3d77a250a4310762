import { vi } from 'vitest'
import type { Application } from '../support/application.ts'
import { ask } from './ask.ts'

/** Has the application work with the models of a server. */
export async function connectModels(application: Application, baseUrl: string, apiKey?: string): Promise<void> {
  const provider = { type: 'openai-compatible', name: 'Mine', baseUrl, apiKey } as const
  const { id } = await ask(application, 'provider:upsert', provider)
  // On a busy machine, the application may have given up the first time.
  const readModels = () => ask(application, 'provider:refreshModels', { id }).then(({ models }) => models.length > 0)
  await vi.waitUntil(() => readModels().catch(() => false), 60_000)
}

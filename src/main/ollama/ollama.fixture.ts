/*
 * Starts a model registry, an agent world and an Ollama server for one test, and has the test's
 * end undo what it sets up here. The order matters: the registry's address goes into the world's
 * settings, and the world's origin goes to each server as `chatsAt`. Servers are then registered
 * through the same `invoke` calls that tests use.
 */
import { readFileSync } from 'node:fs'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import type { SessionMode } from '@loomdesk/ipc'
import { onTestFinished } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { CERTIFICATE_PATH, LIBRARY, startModelRegistry, startOllamaServer } from '../../../test/support/ollama/index.ts'

export const MODEL_ID = 'llama3.1:8b'
const INSTALLED = LIBRARY.filter(({ name }) => name === MODEL_ID || name === 'gemma:2b')

type ServerOptions = NonNullable<Parameters<typeof startOllamaServer>[0]>

/** Somebody who has an Ollama server, with a model for agents and one without tools. */
export async function openOllamaWorld(options: ServerOptions = {}) {
  const registry = await startModelRegistry()
  onTestFinished(() => registry.close())
  // The setter replaces the whole default list, so the earlier certificates are passed along, and
  // put back afterwards for later tests.
  const trusted = getCACertificates()
  setDefaultCACertificates([...trusted, readFileSync(CERTIFICATE_PATH, 'utf8')])
  onTestFinished(() => setDefaultCACertificates(trusted))

  const world = await openAgentWorld({ 'ollama.registryHost': registry.host, 'ollama.hubUrl': registry.hubUrl })
  // `more` is spread last and can replace the models. The provider gets the server's own key
  // unless a test passes a different `apiKey`.
  const addServer = async (name: string, more: ServerOptions = {}, apiKey = more.key) => {
    const server = await startOllamaServer({ chatsAt: world.server.origin, models: INSTALLED, ...more })
    onTestFinished(() => server.stop())
    const { id } = await world.invoke('provider:upsert', { type: 'ollama', name, baseUrl: server.url, apiKey })
    await world.invoke('provider:refreshModels', { id })
    return { ...server, id }
  }
  const ollama = await addServer('Workshop', options)
  return Object.assign(world, {
    registry,
    ollama,
    addServer,
    async createLocal(mode: SessionMode = 'yolo'): Promise<string> {
      const place = { projectPath: world.project, environmentId: 'local', mode }
      return (await world.invoke('session:create', { ...place, providerId: ollama.id, modelId: MODEL_ID })).id
    },
    /** What interfaces have heard, of one kind. */
    heard: (kind: string) => world.events.flatMap((event) => (event.kind === kind ? [event.payload] : [])),
  })
}

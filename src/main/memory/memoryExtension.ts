import type { MessageBuilderContribution, SessionExtension } from '@loomdesk/engine-agents'
import { createMemoryCommands } from './memoryCommands.ts'
import { ensureMemoryDir } from './memoryIndex.ts'
import { buildMemoryPrompt } from './memoryPrompt.ts'

interface ExtensionOptions {
  memoryDir: string
  personalMemoryDir: string
  teamMemoryDir: string | undefined
  getLanguage: () => 'en' | 'es'
  /** Adds to a person's messages what has to do with them. */
  messageBuilder: MessageBuilderContribution
}

/** Gives a session its memory. */
export function createMemoryExtension({
  memoryDir,
  personalMemoryDir,
  teamMemoryDir,
  getLanguage,
  messageBuilder,
}: ExtensionOptions): SessionExtension {
  return {
    name: 'memory',
    async setup(api) {
      await Promise.all([memoryDir, personalMemoryDir].map(ensureMemoryDir))
      // It stays as it is for as long as the engine holds the session, or each memory would cost the provider's cache.
      api.registerRule({
        id: 'memory',
        content: await buildMemoryPrompt({ memoryDir, personalMemoryDir, teamMemoryDir }),
      })
      for (const command of createMemoryCommands({ memoryDir, getLanguage })) api.registerCommand(command)
      api.registerMessageBuilder(messageBuilder)
    },
  }
}

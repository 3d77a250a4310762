import { globalInstructions, instructionsChannels } from '@loomdesk/ipc/areas/instructions'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { listInstructions } from './listInstructions.ts'
import { RuleCatalogue } from './ruleCatalogue.ts'
import { writeRulesPrompt } from './rulesPrompt.ts'

interface Needs extends ServiceBase {
  /** Where the session's agent works. */
  resolveFolder: (sessionId: string) => string
}

/** Opens what people and their projects tell every agent. */
export function openInstructions({ config, homeDir, resolveFolder }: Needs) {
  const rules = new RuleCatalogue(homeDir)
  const sessionModule: SessionModule = {
    extendConfig: (sessionId, sessionConfig) => ({
      ...sessionConfig,
      extensions: [
        ...(sessionConfig.extensions ?? []),
        {
          name: 'tarvo-user-instructions',
          // Written anew for each turn, since the files change at any time.
          setup: (api) =>
            api.registerRule({
              id: 'tarvo-user-instructions:rules',
              content: () => writeRulesPrompt(rules.list(resolveFolder(sessionId)), config.get(globalInstructions)),
            }),
        },
      ],
    }),
  }
  return {
    settings: [globalInstructions],
    channels: serve(instructionsChannels, {
      'instructions:list': ({ sessionId }) => listInstructions(rules.list(sessionId && resolveFolder(sessionId))),
    }),
    sessionModule,
  }
}

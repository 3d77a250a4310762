import { globalInstructions, instructionsChannels, skillChannels } from '@loomdesk/ipc/areas/instructions'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { CommandCatalogue, findCommands } from './commandCatalogue.ts'
import { writeCommandText } from './commandText.ts'
import { listInstructions } from './listInstructions.ts'
import { RuleCatalogue } from './ruleCatalogue.ts'
import { writeRulesPrompt, writeSkillsPrompt } from './rulesPrompt.ts'
import { createSkillsTool } from './skillsTool.ts'
import { toggleSkill } from './toggleSkill.ts'

interface Needs extends ServiceBase {
  /** Where the session's agent works. */
  resolveFolder: (sessionId: string) => string
}

/** Opens what people and their projects tell agents: always, or behind a slash. */
export function openInstructions({ config, homeDir, log, resolveFolder }: Needs) {
  const rules = new RuleCatalogue(homeDir)
  const commands = new CommandCatalogue(homeDir)

  /** Answers what the agent reads for a command, and nothing for any other text. */
  const expandCommand = (sessionId: string, typedText: string): string | undefined => {
    const [, name, typed = ''] = /^\s*\/(\S+)([^]*)$/.exec(typedText) ?? []
    if (name === undefined) return undefined
    const found = findCommands(commands.list(resolveFolder(sessionId)).commands, name)
    const [command, ...others] = found.filter(({ disabled }) => !disabled)
    return command && others.length === 0 ? writeCommandText(command, typed) : undefined
  }

  const sessionModule: SessionModule = {
    preflight({ sessionId, text, label }) {
      // A command that cannot be read is refused while the person still has their text.
      if (label === undefined) expandCommand(sessionId, text)
    },
    extendConfig: (sessionId, sessionConfig) => ({
      ...sessionConfig,
      expandPrompt(typedText) {
        try {
          return expandCommand(sessionId, typedText) ?? typedText
        } catch (error) {
          log.warn({ err: error, sessionId }, 'A command reaches its agent as it was typed')
          return typedText
        }
      },
      extensions: [
        ...(sessionConfig.extensions ?? []),
        {
          name: 'tarvo-user-instructions',
          // Written anew for each turn, since the files change at any time.
          setup(api) {
            api.registerRule({
              id: 'tarvo-user-instructions:rules',
              content: () => writeRulesPrompt(rules.list(resolveFolder(sessionId)), config.get(globalInstructions)),
            })
            api.registerRule({
              id: 'tarvo-user-instructions:skills',
              content: () => writeSkillsPrompt(commands.list(resolveFolder(sessionId)).commands),
            })
          },
        },
      ],
    }),
    tools: (sessionId) => ({
      identity: 'skills',
      category: 'workspace',
      tools: [createSkillsTool(commands, () => resolveFolder(sessionId))],
      isAlwaysLoaded: true,
    }),
  }
  const resolvePlace = (sessionId: string | undefined) => sessionId && resolveFolder(sessionId)
  return {
    settings: [globalInstructions],
    channels: {
      ...serve(instructionsChannels, {
        'instructions:list': ({ sessionId }) => {
          const folder = resolvePlace(sessionId)
          return listInstructions(rules.list(folder), commands.list(folder))
        },
      }),
      ...serve(skillChannels, {
        'skill:list': ({ sessionId, folder }, { deviceId }) => {
          // Another device sees nothing of a folder but through its sessions.
          const place = resolvePlace(sessionId) ?? (deviceId === LOCAL_DEVICE_ID ? folder : undefined)
          return commands.list(place).commands.map(({ id, description, disabled }) => ({
            id,
            ...(description !== undefined && { description }),
            ...(disabled && { disabled }),
          }))
        },
        'skill:toggle': ({ sessionId, path, enabled }) =>
          toggleSkill(commands.list(resolvePlace(sessionId)).files, path, enabled),
      }),
    },
    sessionModule,
    listOwnSkillFolders: () => commands.listOwnSkillFolders(),
  }
}

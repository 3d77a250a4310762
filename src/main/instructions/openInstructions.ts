/*
 * Connects the catalogues of rules and commands to sessions, channels and settings. A typed
 * command passes preflight(), which may refuse it, and expandPrompt(), which swaps it for its
 * text, while describeTurn() marks a turn that verifies. Rules, style and skills reach the agent
 * through extensions. Nearly everything here first asks findFolder() for the session's folder and
 * lists from there, so the catalogues can follow changes in files and settings.
 */
import { randomUUID } from 'node:crypto'
import {
  CommandCatalogue,
  createSkillsExecutor,
  findTypedCommand,
  RuleCatalogue,
  toggleSkill,
  writeCommandText,
  writeRulesPrompt,
  writeSkillsPrompt,
} from '@loomdesk/engine-core/instructions'
import { localizedError } from '@loomdesk/ipc'
import { globalInstructions, instructionsChannels, skillChannels } from '@loomdesk/ipc/areas/instructions'
import type { EffectiveConfiguration } from '@loomdesk/ipc/areas/diagnostics'
import { language } from '@loomdesk/ipc/areas/system'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { isSafeModeComponentIsolated } from '../system/index.ts'
import { locateRules } from './effectiveConfiguration.ts'
import { listInstructions } from './listInstructions.ts'
import { describeManagedSkill, managedDirectory, VERIFY_ID } from './managedSkills.ts'
import { createStyleCommand, writeStylePrompt } from './outputStyles.ts'

/** The commands that people type for the application itself. */
const builtinIds = new Set([
  'clear',
  'compact',
  'help',
  'aside',
  'answer',
  'goal',
  'recordar',
  'olvidar',
  'memoria',
  'style',
])

interface Needs extends ServiceBase {
  sessions: Pick<SessionManager, 'store' | 'subjectTools'>
}

/** Opens what people and their projects tell agents: always, or behind a slash. */
export function openInstructions({ config, homeDir, log, sessions }: Needs) {
  /**
   * Finds the folder in which the session's project keeps its own instructions. What lies on another machine cannot be
   * read from here.
   */
  const findFolder = (sessionId: string): string | undefined => {
    const { environmentId, workspaceRoot } = sessions.store.requireRecord(sessionId)
    return environmentId === 'local' ? workspaceRoot : undefined
  }
  // Both catalogues share this. The isolation is a function, so that safe mode can be switched
  // while they are open.
  const home = { homeDir, isIsolated: () => isSafeModeComponentIsolated(config, 'project') }
  const rules = new RuleCatalogue(home)
  const commands = new CommandCatalogue({ ...home, managedDirectory, builtinIds })

  // The list is handed over as a function, so the commands are looked up only if findTypedCommand
  // asks for them.
  const findTyped = (sessionId: string, text: string) =>
    findTypedCommand(() => commands.list(findFolder(sessionId)).commands, text)

  const sessionModule: SessionModule = {
    /** Refuses a command that cannot work while the person still has their text. */
    async preflight({ sessionId, text, label }) {
      // A message that carries a label is not searched for a command.
      const found = label === undefined ? findTyped(sessionId, text) : undefined
      if (!found) return
      const { name, dependencies = [] } = found.command
      // The result is dropped on purpose. If the text cannot be written, the error comes here,
      // before sending, whereas expandPrompt() would only log it and send what was typed.
      writeCommandText(found.command, found.typed)
      // A command without dependencies never asks about tools.
      const missing = dependencies.length === 0 ? [] : await sessions.subjectTools.listMissing(sessionId, dependencies)
      if (missing.length === 0) return
      const tools = missing.join(', ')
      const message = `Skill "/${name}" cannot run because these required tools are unavailable: ${tools}. Enable or install the capability that provides them, then retry the skill.`
      throw localizedError(message, 'instructions.missingTools', { name, tools })
    },
    extendConfig: (sessionId, sessionConfig) => ({
      ...sessionConfig,
      toolExecutors: {
        ...sessionConfig.toolExecutors,
        skills: createSkillsExecutor(commands, () => findFolder(sessionId)),
      },
      expandPrompt(typedText) {
        // By now the message is on its way, so a failure must not stop the turn. The typed text
        // goes out instead.
        try {
          const found = findTyped(sessionId, typedText)
          return found ? writeCommandText(found.command, found.typed) : typedText
        } catch (error) {
          log.warn({ err: error, sessionId }, 'A command reaches its agent as it was typed')
          return typedText
        }
      },
      describeTurn(typedText) {
        const command = findTyped(sessionId, typedText)?.command
        // Both checks are needed: a skill of the same id from a project or person starts no
        // verification run.
        const isVerification = command?.source === 'managed' && command.id === VERIFY_ID
        return isVerification ? { verificationRunId: randomUUID() } : undefined
      },
    }),
    extensions: (sessionId) => [
      {
        name: 'tarvo-user-rules',
        // Written anew for each turn, since the files change at any time.
        setup(api) {
          api.registerRule({
            id: 'tarvo-user-rules:rules',
            // Rules and the setting are both looked up when the content is asked for, not when the
            // session is set up.
            content: () => writeRulesPrompt(rules.list(findFolder(sessionId)), config.get(globalInstructions)),
          })
          api.registerRule({
            id: 'tarvo-user-rules:style',
            content: () => writeStylePrompt(sessions, sessionId),
          })
          // The language is read at each use, so a change also reaches open sessions. Spanish
          // stands in while none is chosen.
          api.registerCommand(createStyleCommand(sessions, sessionId, () => config.get(language) ?? 'es'))
        },
      },
      {
        name: 'tarvo-user-skills',
        setup(api) {
          api.registerRule({
            id: 'tarvo-user-skills:skills',
            content: () => writeSkillsPrompt(commands.list(findFolder(sessionId)).skills),
          })
        },
      },
    ],
  }
  // Without a session there is no project folder, so the lists are made without one.
  const findPlace = (sessionId: string | undefined) => (sessionId === undefined ? undefined : findFolder(sessionId))
  return {
    getEffectiveConfiguration(sessionId: string): EffectiveConfiguration {
      // One folder serves the rules, their roots and the labels. Were they taken from different
      // folders, precedence and source would not fit the rules.
      const folder = findFolder(sessionId)
      const listed = listInstructions(rules.list(folder), commands.list(folder), config.get(language))
      // Later roots weigh more, so the order in which listRoots() returns them carries through to
      // the precedence.
      return { rules: locateRules(listed.rules, rules.listRoots(folder), folder) }
    },
    /** Reads what the project's own file says beyond the rules. */
    readProjectText: (folder: string): string => rules.list(folder).projectText?.content ?? '',
    settings: [globalInstructions],
    channels: {
      ...serve(instructionsChannels, {
        'instructions:list': ({ sessionId }) => {
          const folder = findPlace(sessionId)
          return listInstructions(rules.list(folder), commands.list(folder), config.get(language))
        },
      }),
      ...serve(skillChannels, {
        'skill:list': ({ sessionId, folder }, { deviceId }) => {
          // Another device sees nothing of a folder but through its sessions.
          const place = sessionId === undefined && deviceId === LOCAL_DEVICE_ID ? folder : findPlace(sessionId)
          // Only id, description and a set "disabled" go out. Paths and texts stay behind.
          return commands.list(place).commands.map(({ id, source, disabled, ...command }) => {
            const isManaged = source === 'managed'
            // Managed skills are described in the person's language, others in the words of their
            // file.
            const description = isManaged ? describeManagedSkill(id, config.get(language)) : command.description
            return { id, ...(description !== undefined && { description }), ...(disabled && { disabled }) }
          })
        },
        'skill:toggle': ({ sessionId, path, enabled }) =>
          toggleSkill(commands.list(findPlace(sessionId)).files, path, enabled),
      }),
    },
    sessionModule,
    // Skills name files beside them.
    opens: () => commands.listOwnSkillFolders().map((path) => ({ path })),
  }
}

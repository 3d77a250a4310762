import { resolve } from 'node:path'
import { buildConfiguredAgentToolDescriptors } from '@loomdesk/engine-core/agents'
import { createBuiltinToolsList } from '@loomdesk/engine-core/tools'
import { type AgentTool, isReadOnlyTool } from '@loomdesk/engine-shared'
import {
  escalationOrder,
  profileChannels,
  type ProfileDraft,
  profilesSeeded,
  type ProfileTool,
} from '@loomdesk/ipc/areas/profile'
import { language } from '@loomdesk/ipc/areas/system'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { HOST_EXECUTORS, type SessionManager } from '../sessions/index.ts'
import { EXAMPLE_PROFILES } from './exampleProfiles.ts'
import { ProfileStore, type StoredProfile } from './profileStore.ts'

/** An agent to which others can hand work, by a tool of its own. */
export interface ConfiguredAgent extends StoredProfile {
  toolName: string
}

interface Needs extends ServiceBase {
  sessions: Pick<SessionManager, 'store' | 'subjectTools'>
  /** Lists the folders that the person has added. */
  listFolders(): string[]
}

/** The profiles of one session's place, and the way to change them. */
export interface SessionProfiles {
  /** The folder in which the project keeps its own profiles. Nothing for one on another machine. */
  projectPath: string | undefined
  list(): ReturnType<ProfileStore['list']>
  /** Makes one, or changes the one at the path. */
  save(profile: ProfileDraft, place: { previousPath?: string | undefined; source?: string | undefined }): void
  delete(path: string): void
}

/** Opens what people say of the agents to which others can hand work. */
export function openProfiles({ config, sessions, listFolders, ...needs }: Needs) {
  const store = new ProfileStore(needs)
  /**
   * Finds the folder in which the session's project keeps its own profiles. What lies on another machine cannot be read
   * from here.
   */
  const findProject = (sessionId: string | undefined): string | undefined => {
    if (sessionId === undefined) return undefined
    const { environmentId, workspaceRoot } = sessions.store.requireRecord(sessionId)
    return environmentId === 'local' ? workspaceRoot : undefined
  }
  const listTools = (sessionId: string | undefined): AgentTool[] => {
    const builtin = createBuiltinToolsList({
      cwd: needs.homeDir,
      providerId: '',
      modelId: '',
      executorOverrides: HOST_EXECUTORS,
    })
    return sessionId === undefined ? builtin : [...builtin, ...sessions.subjectTools.list(sessionId)]
  }
  return {
    settings: [profilesSeeded, escalationOrder],
    channels: serve(profileChannels, {
      'profile:list'({ sessionId, folder }) {
        if (folder === undefined) return store.list(findProject(sessionId))
        if (listFolders().includes(resolve(folder))) return store.list(folder)
        throw new Error(`${folder} is no folder that you have added.`)
      },
      'profile:tools': ({ sessionId }) => listTools(sessionId).map(toProfileTool),
      'profile:save'({ sessionId, profile, previousPath }) {
        const projectPath = findProject(sessionId)
        store.save(profile, { projectPath, previousPath })
        return store.list(projectPath)
      },
      'profile:delete'({ sessionId, path }) {
        const projectPath = findProject(sessionId)
        store.delete(path, projectPath)
        return store.list(projectPath)
      },
    }),
    /** Answers the profiles for the session's agent, which changes them as people do. */
    profilesOf(sessionId: string): SessionProfiles {
      const projectPath = findProject(sessionId)
      return {
        projectPath,
        list: () => store.list(projectPath),
        save: (profile, place) => store.save(profile, { ...place, projectPath }),
        delete: (path) => store.delete(path, projectPath),
      }
    },
    /** Lists the profiles that a session's agent can call, as their files stand now. */
    listAgents(sessionId: string): ConfiguredAgent[] {
      const { profiles } = store.list(findProject(sessionId))
      return buildConfiguredAgentToolDescriptors(profiles.filter(({ shadowed }) => !shadowed))
    },
    async start() {
      if (config.get(profilesSeeded)) return
      const { profiles, errors } = store.list(undefined)
      if (profiles.length + errors.length === 0) {
        for (const profile of EXAMPLE_PROFILES[config.get(language) ?? 'es']) store.save(profile, {})
      }
      await config.set(profilesSeeded, true)
    },
  }
}

function toProfileTool(tool: AgentTool): ProfileTool {
  return { name: tool.name, description: tool.description, isReadOnly: isReadOnlyTool(tool) }
}

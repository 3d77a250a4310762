import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { memoryDirectory, memoryEnabled, teamMemoryEnabled } from '@loomdesk/ipc/areas/memory'
import type { ServiceBase } from '../service/index.ts'
import { readEnvFlag } from './readEnvFlag.ts'
import { resolveTeamMemoryDir } from './teamFiles.ts'
import { resolveActiveTeamDir } from './teamMemoryStore.ts'
import {
  inheritMemory,
  MemoryPathError,
  resolveDefaultMemoryDir,
  resolvePersonalMemoryDir,
  resolveProjectMemoryDir,
} from './memoryPaths.ts'

/** The variable that turns the memory off with a yes, and on with a no, whatever the settings say. */
const MEMORY_DISABLE_ENV_VAR = 'LOOMDESK_DISABLE_MEMORY'

interface Needs extends Pick<ServiceBase, 'config' | 'dataDir' | 'homeDir' | 'log'> {
  /** Where the desktop keeps the key that protects the stored ones. */
  appDataDir?: string | undefined
  listKnownFolders: () => readonly string[]
}

/** Knows where the memory of each project lies. */
export class MemoryFolders {
  readonly #needs: Needs
  /** The known folders by the project's path. Approvals ask for them at every call of a tool. */
  readonly #resolved = new Map<string, string | undefined>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Finds the memory of a project, with a separator at its end. Nothing while it is off, or cannot be where the person
   * wants it.
   */
  resolveSessionMemoryDir(projectPath: string): string | undefined {
    if (!this.#resolved.has(projectPath)) this.#resolved.set(projectPath, this.#resolve(projectPath))
    return this.#resolved.get(projectPath)
  }

  /** What agents remember in all projects. */
  get personalMemoryDir(): string {
    return resolvePersonalMemoryDir(this.#needs.homeDir)
  }

  /** Lists the folders where agents may always read and write. */
  listMemoryDirs(projectPath: string): string[] {
    const memoryDir = this.resolveSessionMemoryDir(projectPath)
    return memoryDir === undefined ? [] : [memoryDir, this.personalMemoryDir]
  }

  listDefaultMemoryDirs(projectPath: string): string[] {
    return [this.resolveDefaultMemoryDir(projectPath), this.personalMemoryDir]
  }

  /** Finds the memory of the team. Nothing while agents remember nothing of it. */
  resolveTeamDir(projectPath: string, workspaceRoot = projectPath): string | undefined {
    if (this.resolveSessionMemoryDir(projectPath) === undefined) return undefined
    // What an agent adds in a copy comes to the team with the branch of that copy.
    const place = existsSync(resolveTeamMemoryDir(workspaceRoot)) ? workspaceRoot : projectPath
    return resolveActiveTeamDir(place, this.#needs.config.get(teamMemoryEnabled))
  }

  /** Finds where the memory lies unless the person has chosen another folder. */
  resolveDefaultMemoryDir(projectPath: string): string {
    return resolveDefaultMemoryDir(projectPath, this.#needs.homeDir)
  }

  /** Call it when a setting of the memory has changed. */
  clearMemoryDirCache(): void {
    this.#resolved.clear()
  }

  #resolve(projectPath: string): string | undefined {
    const { config, dataDir, appDataDir = dataDir, homeDir, log, listKnownFolders } = this.#needs
    if (!isMemoryEnabled(config.get(memoryEnabled))) return undefined
    const ownFolders = [dataDir, appDataDir]
    const protectedFolders = {
      around: [...ownFolders, homeDir, dirname(homeDir), projectPath, ...listKnownFolders()],
      within: ownFolders,
    }
    try {
      const directoryOverride = config.get(memoryDirectory)
      const memoryDir = resolveProjectMemoryDir(projectPath, homeDir, { directoryOverride, protectedFolders })
      if (memoryDir === this.resolveDefaultMemoryDir(projectPath)) inheritMemory(projectPath, homeDir)
      return memoryDir
    } catch (error) {
      if (!(error instanceof MemoryPathError)) throw error
      log.warn({ projectPath, reason: error.message }, 'memory directory misconfigured')
      return undefined
    }
  }
}

function isMemoryEnabled(setting: boolean): boolean {
  return !(readEnvFlag(MEMORY_DISABLE_ENV_VAR) ?? !setting)
}

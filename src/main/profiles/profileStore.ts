import { type Dirent, existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import type { ConfiguredAgentConfig } from '@loomdesk/engine-core/agents'
import { formatError, isFileName } from '@loomdesk/engine-shared'
import { hasErrorCode, writeFileAtomicPreservingMode } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { AgentProfile, ProfileDraft, ProfileListing, ProfileScope } from '@loomdesk/ipc/areas/profile'
import type { ServiceBase } from '../service/index.ts'
import { parseProfile, writeProfile } from './profileFile.ts'

/** A profile with all that its file says, also what people do not see in the form. */
export type StoredProfile = AgentProfile & ConfiguredAgentConfig

interface Findings {
  profiles: StoredProfile[]
  errors: ProfileListing['errors']
}

interface ProfilePlace {
  projectPath?: string | undefined
  previousPath?: string | undefined
  source?: string | undefined
}

/**
 * Keeps one file for each agent to which others can hand work: in the data directory, or in the project that brings it.
 * People edit these files by hand and name them as they like, so every listing reads them anew.
 */
export class ProfileStore {
  readonly #globalDir: string
  readonly #broadcast: ServiceBase['broadcast']

  constructor({ broadcast, dataDir }: Pick<ServiceBase, 'broadcast' | 'dataDir'>) {
    this.#globalDir = join(dataDir, 'agents')
    this.#broadcast = broadcast
  }

  list(projectPath: string | undefined): Findings {
    const ofProject: Findings =
      projectPath === undefined
        ? { profiles: [], errors: [] }
        : readFolder(this.#getDir('project', projectPath), 'project')
    const global = readFolder(this.#globalDir, 'global')
    const hidden = new Set(ofProject.profiles.map(({ name }) => toKey(name)))
    return {
      profiles: [
        ...ofProject.profiles,
        ...global.profiles.map((profile) => ({ ...profile, shadowed: hidden.has(toKey(profile.name)) })),
      ].toSorted((a, b) => a.name.localeCompare(b.name)),
      errors: [...ofProject.errors, ...global.errors],
    }
  }

  /** Makes a profile, or changes the one at `previousPath`. A new one keeps what else stands in the `source` of its file. */
  save(draft: ProfileDraft, { projectPath, previousPath, source = '' }: ProfilePlace): void {
    const { profiles } = this.list(projectPath)
    const previous = previousPath === undefined ? undefined : requireProfile(profiles, previousPath)
    const name = draft.name.trim()
    const path = join(this.#getDir(draft.scope, projectPath), chooseFileName(name, previous))
    const twin = profiles.find(
      (profile) => profile !== previous && profile.scope === draft.scope && toKey(profile.name) === toKey(name),
    )
    if (twin || (existsSync(path) && !(previous && isSameFile(previous.path, path)))) {
      const file = basename(twin?.path ?? path)
      const message = `A ${draft.scope} profile already uses the file ${file}. Pick another name.`
      throw localizedError(message, `profiles.taken.${draft.scope}`, { file })
    }
    const content = writeProfile(previous ? readFileSync(previous.path, 'utf8') : source, draft)
    checkReadable(name, content)
    writeFileAtomicPreservingMode(path, content)
    // Where the case of letters does not count, a new name may still lead to the same file.
    if (previous && !isSameFile(previous.path, path)) rmSync(previous.path)
    this.#announce(draft.scope)
  }

  delete(path: string, projectPath: string | undefined): void {
    const profile = requireProfile(this.list(projectPath).profiles, path)
    rmSync(profile.path)
    this.#announce(profile.scope)
  }

  #announce(scope: ProfileScope): void {
    this.#broadcast({ kind: 'profiles-changed', payload: { scope } })
  }

  #getDir(scope: ProfileScope, projectPath: string | undefined): string {
    if (scope === 'global') return this.#globalDir
    if (projectPath !== undefined) return join(projectPath, '.tarvo', 'agents')
    throw localizedError('A profile of a project needs its projectPath.', 'profiles.noProject')
  }
}

const toKey = (name: string) => name.trim().toLowerCase()

function readFolder(folder: string, scope: ProfileScope): Findings {
  const findings: Findings = { profiles: [], errors: [] }
  for (const entry of listEntries(folder)) {
    if (!entry.isFile() || !/\.ya?ml$/i.test(entry.name)) continue
    const path = join(folder, entry.name)
    try {
      const config = parseProfile(readFileSync(path, 'utf8'))
      findings.profiles.push({ ...config, scope, path, shadowed: false })
    } catch (error) {
      findings.errors.push({ path, message: formatError(error) })
    }
  }
  return findings
}

function listEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).toSorted((a, b) => a.name.localeCompare(b.name))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return []
    throw error
  }
}

/**
 * Names a profile's file. One that people have named themselves keeps its name, and any other one has that of its
 * profile.
 */
function chooseFileName(name: string, previous: AgentProfile | undefined): string {
  if (!isFileName(name)) {
    throw localizedError(`No file can have the name "${name}". Pick another one.`, 'profiles.noFileName', { name })
  }
  if (!previous) return `${name}.yml`
  const extension = extname(previous.path)
  const given = basename(previous.path, extension)
  return given === previous.name ? `${name}${extension}` : basename(previous.path)
}

function isSameFile(a: string, b: string): boolean {
  const [one, other] = [a, b].map((path) => statSync(path, { bigint: true, throwIfNoEntry: false }))
  return one !== undefined && one.ino === other?.ino && one.dev === other.dev
}

function checkReadable(name: string, content: string): void {
  try {
    parseProfile(content)
  } catch (error) {
    const detail = formatError(error)
    throw new Error(`Profile "${name}" would not be readable by the engine: ${detail}`, { cause: error })
  }
}

function requireProfile(profiles: readonly StoredProfile[], path: string): StoredProfile {
  const profile = profiles.find((one) => one.path === path)
  if (profile) return profile
  throw localizedError(`There is no profile at ${path} any more.`, 'profiles.gone', { path })
}

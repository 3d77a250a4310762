import { existsSync } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isPathInside, toSlashes } from '@loomdesk/engine-shared'
import {
  type API,
  type Diagnostic,
  flattenDiagnosticMessage,
  JsxEmit,
  ModuleKind,
  ModuleResolutionKind,
  ScriptTarget,
} from 'typescript/async'

const MAX_SOURCE_BYTES = 5 * 1024 * 1024
const MAX_PROJECT_FILES = 10_000
const FILES_AT_ONCE = 50

const OUTSIDE = 'LSP path is outside the session workspace'

/** Answers the real path of a source file, which has to lie in the workspace, also behind links. */
export async function confineSource(path: string, root: string): Promise<string> {
  const requested = resolve(root, path)
  if (!isPathInside(root, requested)) throw new Error(OUTSIDE)
  const file = await realpath(requested)
  if (!isPathInside(root, file)) throw new Error(OUTSIDE)
  const stats = await stat(file)
  if (!stats.isFile() || stats.size > MAX_SOURCE_BYTES) {
    throw new Error(`LSP file exceeds the ${MAX_SOURCE_BYTES}-byte limit`)
  }
  return file
}

/** Finds the configuration whose project a file belongs to. There is none where nobody has written one in the workspace. */
export async function findProject(api: API, file: string, root: string): Promise<string | undefined> {
  const nearest = await findConfiguration(file, root)
  if (!nearest) return undefined
  // A configuration may hand all of its files to others, as those of new web projects do.
  const open = [nearest]
  for (const configuration of open) {
    const { fileNames, projectReferences = [] } = await readConfiguration(api, configuration)
    if (fileNames.some((name) => api.getCanonicalFileName(name) === api.getCanonicalFileName(toSlashes(file)))) {
      await confineAll(fileNames, root)
      return configuration
    }
    for (const { path } of projectReferences) {
      const referenced = path.endsWith('.json') ? resolve(path) : join(path, 'tsconfig.json')
      if (isPathInside(root, referenced) && existsSync(referenced) && !open.includes(referenced)) open.push(referenced)
    }
  }
  throw new Error(`LSP file is not included in project ${nearest}`)
}

/**
 * The configurations whose projects are too large. Counting their files takes seconds, and an agent may change one
 * after the other.
 */
const tooLarge = new Set<string>()

/** Refuses projects that would take up the machine. */
export async function readConfiguration(api: API, configuration: string) {
  const version = `${configuration} ${(await stat(configuration)).mtimeMs}`
  if (tooLarge.has(version)) refuseSize()
  const project = await api.parseConfigFile(toSlashes(configuration))
  if (project.fileNames.length > MAX_PROJECT_FILES) {
    tooLarge.add(version)
    refuseSize()
  }
  return project
}

/** The sources of a workspace without a configuration, by these patterns. */
export async function listLooseSources(api: API, root: string, include: string[]): Promise<readonly string[]> {
  const { fileNames } = await api.parseJsonConfigFileContent(
    { compilerOptions: { allowJs: true }, include },
    { configDirectory: toSlashes(root) },
  )
  if (fileNames.length > MAX_PROJECT_FILES) refuseSize()
  return fileNames
}

export const looseOptions = {
  allowJs: true,
  checkJs: false,
  jsx: JsxEmit.Preserve,
  module: ModuleKind.NodeNext,
  moduleResolution: ModuleResolutionKind.NodeNext,
  target: ScriptTarget.ES2022,
  noEmit: true,
  skipLibCheck: true,
}

export function refuseFaults(faults: readonly Diagnostic[], configuration: string): void {
  if (faults.length === 0) return
  const reasons = faults.map((fault) => flattenDiagnosticMessage(fault, '\n')).join('; ')
  throw new Error(`Invalid LSP project configuration ${configuration}: ${reasons}`)
}

/** Finds the nearest configuration above a file, which need not exist. */
export async function findConfiguration(file: string, root: string): Promise<string | undefined> {
  for (let folder = dirname(file); isPathInside(root, folder); folder = dirname(folder)) {
    const found = ['tsconfig.json', 'jsconfig.json'].map((name) => join(folder, name)).find((path) => existsSync(path))
    if (found) {
      const configuration = await realpath(found)
      if (isPathInside(root, configuration)) return configuration
      throw new Error('LSP project configuration is outside the session workspace')
    }
    if (folder === root) break
  }
  return undefined
}

async function confineAll(files: readonly string[], root: string): Promise<void> {
  for (let at = 0; at < files.length; at += FILES_AT_ONCE) {
    await Promise.all(files.slice(at, at + FILES_AT_ONCE).map((file) => confineSource(file, root)))
  }
}

function refuseSize(): never {
  throw new Error(`LSP project exceeds the ${MAX_PROJECT_FILES}-file limit; narrow its include/files configuration`)
}

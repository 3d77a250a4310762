import { createHash } from 'node:crypto'
import { cpSync, existsSync, lstatSync, renameSync, rmSync } from 'node:fs'
import { basename, isAbsolute, join, normalize, resolve, sep } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import { temporaryPath } from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import { findCanonicalGitRoot, findFormerGitRoot } from './gitRoot.ts'

const MEMORY_DIRECTORY_NAME = 'memory'
const MEMORY_DIR_ENV_VAR = 'LOOMDESK_MEMORY_DIR'

/** A folder that cannot hold memories, or a path that leads out of one. */
export class MemoryPathError extends Error {
  override readonly name = 'MemoryPathError'
}

/** Folders that a memory chosen by the person has to stay away from, since agents write into it unasked. */
interface ProtectedFolders {
  /** Folders that must not lie in the memory. */
  around: readonly string[]
  /** Folders in which the memory must not lie. */
  within: readonly string[]
}

interface ChosenMemory {
  /** The setting, which may be empty. */
  directoryOverride: string
  protectedFolders: ProtectedFolders
}

/**
 * Finds where the memory of a project lies: in the folder that the person has chosen for all projects, or in one of its
 * own.
 */
export function resolveProjectMemoryDir(
  workspaceRoot: string,
  homeDir: string,
  { directoryOverride, protectedFolders }: ChosenMemory,
): string {
  if (directoryOverride.trim() !== '') {
    return validateMemoryDirectory(directoryOverride, 'El ajuste memory.directory', protectedFolders)
  }
  const fromEnvironment = process.env[MEMORY_DIR_ENV_VAR]?.trim()
  return fromEnvironment
    ? validateMemoryDirectory(fromEnvironment, `La variable ${MEMORY_DIR_ENV_VAR}`, protectedFolders)
    : resolveDefaultMemoryDir(workspaceRoot, homeDir)
}

/** All worktrees of a repository share one memory. `homeDir` is the engine's folder in the person's home. */
export function resolveDefaultMemoryDir(workspaceRoot: string, homeDir: string): string {
  return locateMemory(findCanonicalGitRoot(workspaceRoot) ?? resolve(workspaceRoot), homeDir)
}

/** The submodules of a repository had one memory together. Each takes a copy of it when it gets its own. */
export function inheritMemory(workspaceRoot: string, homeDir: string): void {
  const formerRoot = findFormerGitRoot(workspaceRoot)
  const former = formerRoot && locateMemory(formerRoot, homeDir)
  const memoryDir = resolveDefaultMemoryDir(workspaceRoot, homeDir)
  if (!former || existsSync(memoryDir) || !existsSync(former)) return
  const copy = temporaryPath(resolve(memoryDir))
  try {
    cpSync(former, copy, { recursive: true, preserveTimestamps: true, filter: isFileOrFolder })
    renameSync(copy, memoryDir)
  } catch (error) {
    rmSync(copy, { recursive: true, force: true })
    // Another process may have created the folder meanwhile.
    if (!existsSync(memoryDir)) throw new MemoryPathError(`No se pudo copiar "${former}".`, { cause: error })
  }
}

/** What the person's agents remember in all projects. */
export function resolvePersonalMemoryDir(homeDir: string): string {
  return toMemoryDir(join(homeDir, MEMORY_DIRECTORY_NAME))
}

function validateMemoryDirectory(raw: string, source: string, { around, within }: ProtectedFolders): string {
  const path = raw.trim()
  const refuse = (fault: string) => new MemoryPathError(`${source} ${fault}`)
  if (path === '') throw refuse('está vacío.')
  if (path.includes('\0')) throw refuse('contiene un byte nulo.')
  if (/^(?:\\\\|\/\/)/.test(path)) throw refuse(`apunta a una ruta de red: "${raw}".`)
  const directory = normalize(path).replace(/[/\\]+$/, '')
  if (directory !== '' && !isAbsolute(directory)) throw refuse(`debe ser una ruta absoluta; se recibió "${raw}".`)
  if (directory.length < 3) throw refuse(`apunta a la raíz del sistema o demasiado cerca: "${raw}".`)
  const realPath = resolveRealPath(directory)
  if (
    around.some((folder) => isPathInside(realPath, resolveRealPath(folder))) ||
    within.some((folder) => isPathInside(resolveRealPath(folder), realPath))
  ) {
    throw refuse(`abriría a los agentes tu carpeta personal, un proyecto o los datos de la aplicación: "${raw}".`)
  }
  return toMemoryDir(directory)
}

/** Fails for a path outside of the memory, also where a link leads there. The file need not exist. */
export function assertSafeMemoryPath(path: string, memoryDir: string): string {
  if (!isPathInside(resolve(memoryDir), resolve(path))) {
    const message = `La ruta "${path}" caería fuera del directorio de memoria.`
    throw new MemoryPathError(localizedText(message, 'memoryRefusal.outside', { path }))
  }
  if (!isPathInside(resolveRealPath(memoryDir), resolveRealPath(path))) {
    const message = `La ruta de memoria "${path}" intenta salir mediante un enlace simbólico.`
    throw new MemoryPathError(localizedText(message, 'memoryRefusal.outside', { path }))
  }
  return path
}

function isFileOrFolder(path: string): boolean {
  const entry = lstatSync(path)
  return entry.isFile() || entry.isDirectory()
}

function locateMemory(root: string, homeDir: string): string {
  return toMemoryDir(join(homeDir, 'projects', sanitizeProjectPath(root), MEMORY_DIRECTORY_NAME))
}

/** Makes a name for the folder of a project that no other one has and people can recognise. */
function sanitizeProjectPath(root: string): string {
  const hash = createHash('sha256').update(root).digest('hex').slice(0, 8)
  return `${basename(root)
    .replaceAll(/[^A-Za-z0-9]+/g, '-')
    .slice(0, 80)}-${hash}`
}

function toMemoryDir(directory: string): string {
  return `${directory}${sep}`.normalize('NFC')
}

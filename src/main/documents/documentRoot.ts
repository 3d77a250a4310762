import { hash } from 'node:crypto'
import { join, posix, relative, resolve, sep } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import { lstatIfPresent } from '@loomdesk/engine-shared/storage'
import { ARTIFACTS_DIRECTORY, PROJECTS_DIRECTORY, SESSIONS_DIRECTORY } from '../../shared/documents/innerLibraries.ts'
import { DocumentServiceError, errorFrom, invalidOperation } from './documentError.ts'

/** The folder in which the documents of something lie. It need not exist. */
export interface DocumentRoot {
  path: string
  /** Whose documents they are. Without that folder, nothing is written: its disk may come back. */
  owner?: string
  /** The folder of the artifacts lies in it, which nobody touches as documents. */
  holdsArtifacts: boolean
  /** Present for a folder elsewhere that is linked to a project. No links are followed in there. */
  link?: {
    readOnly: boolean
    /** Fails when another folder has taken its place. */
    verify(): void
  }
}

/**
 * Finds the documents of a project, a session or the folder itself in the documents directory of their folder. The names are
 * those of folders that people already have.
 */
export function locateDocuments(
  docsDirectory: string,
  { projectId, sessionId }: { projectId?: string | undefined; sessionId?: string | undefined } = {},
): DocumentRoot {
  if (projectId !== undefined) {
    return { path: join(docsDirectory, PROJECTS_DIRECTORY, safeDirectoryId(projectId)), holdsArtifacts: false }
  }
  if (sessionId !== undefined) {
    return {
      path: join(docsDirectory, SESSIONS_DIRECTORY, 'sesiones', safeDirectoryId(sessionId)),
      holdsArtifacts: false,
    }
  }
  return { path: docsDirectory, holdsArtifacts: true }
}

/** Names the folder of an id. Two ids never share one, also where letter case makes no difference. */
function safeDirectoryId(id: string): string {
  if (/^[\da-z][\da-z_-]{0,99}$/.test(id)) return id
  return `${id.slice(0, 40).replaceAll(/[^\w-]/g, '_')}-${hash('sha256', id).slice(0, 12)}`
}

/** Answers a path as the library has it, with "/" and without detours: "" stands for the library itself. */
export function normalizeDocumentPath({ holdsArtifacts, link }: DocumentRoot, path: string): string {
  const shown = { params: { path } }
  if (path.includes('\0') || posix.isAbsolute(path) || /^[a-z]:[/\\]/i.test(path)) {
    throw new DocumentServiceError('invalid_path', `Ruta documental inválida: "${path}"`, { key: PATH, ...shown })
  }
  // In somebody else's folder, a name can hold a backslash.
  const text = link && sep === '/' ? path : path.replaceAll('\\', '/')
  const normalized = posix.normalize(text).replace(/\/+$/, '')
  if (normalized === '..' || normalized.startsWith('../')) {
    throw new DocumentServiceError('outside_root', `Ruta documental fuera de docs/: "${path}"`, {
      key: OUTSIDE,
      ...shown,
    })
  }
  if (holdsArtifacts && isArtifactsName(normalized.split('/')[0]!)) {
    const message = `La carpeta "${ARTIFACTS_DIRECTORY}/" es de los artefactos y no se toca como documento: "${path}"`
    throw new DocumentServiceError('invalid_path', message, { key: ARTIFACTS, ...shown })
  }
  return normalized === '.' ? '' : normalized
}

/**
 * Answers where a document really lies, also one that is not there yet. It fails for what lies outside of the library, where
 * links may lead.
 */
export function locateDocument(root: DocumentRoot, path: string): string {
  const absolute = resolve(root.path, path)
  try {
    if (root.link) {
      root.link.verify()
      refuseLinks(root.path, path)
    } else requireFolder(root.path)
    const realRoot = resolveRealPath(root.path)
    const realPath = resolveRealPath(absolute)
    if (!isPathInside(realRoot, realPath)) {
      const message = `El enlace simbólico sale de docs/: "${path}"`
      throw new DocumentServiceError('outside_root', message, { key: OUTSIDE, params: { path } })
    }
    if (root.holdsArtifacts && isArtifactsName(relative(realRoot, realPath).split(sep)[0]!)) {
      const message = `La ruta lleva a la carpeta reservada "${ARTIFACTS_DIRECTORY}/": "${path}"`
      throw new DocumentServiceError('outside_root', message, { key: ARTIFACTS, params: { path } })
    }
    return realPath
  } catch (error) {
    throw errorFrom(error, 'validar la ruta', path)
  }
}

/** Fails when something else has the place of the library. Answers whether it is there. */
export function requireFolder(root: string): boolean {
  const stats = lstatIfPresent(root)
  if (!stats || stats.isDirectory()) return stats !== undefined
  const message = `"${root}" existe pero no es una carpeta`
  throw new DocumentServiceError('docs_not_directory', message, { key: 'documentFailures.noFolder', params: { root } })
}

/** Fails when the folder has gone whose documents they are. */
export function requireOwner({ owner }: DocumentRoot): void {
  if (owner === undefined || lstatIfPresent(owner)) return
  const message = `El alcance documental "${owner}" no tiene carpeta raíz`
  throw new DocumentServiceError('project_path_missing', message, {
    key: 'documentFailures.folderGone',
    params: { path: owner },
  })
}

export function refuseRoot(path: string): void {
  if (path === '') throw invalidOperation('No se puede borrar la raíz docs/', 'documentFailures.root')
}

/** Whether an entry in the library of a folder is none of its documents. */
export function isArtifactsName(name: string): boolean {
  return process.platform === 'linux' ? name === ARTIFACTS_DIRECTORY : name.toLowerCase() === ARTIFACTS_DIRECTORY
}

function refuseLinks(root: string, path: string): void {
  for (let inner = path; inner !== '' && inner !== '.'; inner = posix.dirname(inner)) {
    const stats = lstatIfPresent(resolve(root, inner))
    if (!stats || stats.isFile() || stats.isDirectory()) continue
    const message = `Ruta no admitida: "${inner}"`
    throw new DocumentServiceError('invalid_path', message, { key: PATH, params: { path: inner } })
  }
}

const PATH = 'documentFailures.path'
const OUTSIDE = 'documentFailures.outside'
const ARTIFACTS = 'documentFailures.artifacts'

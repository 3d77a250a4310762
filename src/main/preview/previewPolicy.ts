/*
 * Decides which files, folders and addresses a preview may show, and with which panel. Paths go
 * through `resolveInside`, which checks them first as text and then as they really lie on disk, so
 * that neither ".." nor a link leads out of the project. What passes becomes a `PreviewTarget`
 * with its kind, and a refusal is a `PreviewPolicyError` whose `kind` tells which rule failed.
 */
import { readFileSync, realpathSync, type Stats, statSync } from 'node:fs'
import { isAbsolute, join, normalize, relative, resolve, sep } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { lstatIfPresent } from '@loomdesk/engine-shared/storage'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'

/** What a preview may show. */
export interface PreviewPolicy {
  projectRoot: string
  /** Beside this machine, such as "https://staging.example.com". */
  allowedUrlOrigins?: readonly string[]
  maxFileBytes?: number
}

export type PreviewTarget =
  | { kind: 'html' | 'image' | 'pdf'; panel: 'browser' | 'document'; path: string; mime: string; bytes: number }
  | { kind: 'url'; panel: 'browser'; url: string; mime: 'text/html' }

const PREVIEW_MAX_FILE_BYTES = 50_000_000
/**
 * Holds for HTML in addition to the general limit, so the smaller of the two decides.
 */
const PREVIEW_MAX_HTML_BYTES = 2_000_000
const READ_BYTES = 5_000_000

export class PreviewPolicyError extends Error {
  readonly kind: 'path' | 'size' | 'mime' | 'url'

  constructor(kind: PreviewPolicyError['kind'], message: string) {
    super(message)
    this.name = 'PreviewPolicyError'
    this.kind = kind
  }
}

/** Answers where a file of the project really lies. */
export function resolvePreviewPath(policy: PreviewPolicy, path: string): string {
  return resolveInside(policy, path, {
    // The stats come from `lstat`, so a path whose last part is itself a link is not a file here
    // and counts as missing.
    isMeant: (stats) => stats.isFile(),
    notRelative: `Preview path must be relative to the project: ${path}`,
    outside: `Preview path escapes the project: ${path}`,
    missing: `Preview file does not exist: ${path}`,
    linkedOutside: `Preview symlink escapes the project: ${path}`,
  })
}

/** Answers where a folder of the project really lies. */
export function resolvePreviewDirectory(policy: PreviewPolicy, path: string): string {
  // Serves for a missing folder too, so the two cases read alike.
  const outside = `Preview cwd is outside or not a directory: ${path}`
  return resolveInside(policy, path, {
    isMeant: (stats) => stats.isDirectory(),
    notRelative: `Preview cwd must be relative to the project: ${path}`,
    outside,
    missing: outside,
    linkedOutside: `Preview cwd symlink escapes the project: ${path}`,
  })
}

export function classifyPreviewPath(policy: PreviewPolicy, requestedPath: string): PreviewTarget {
  const path = resolvePreviewPath(policy, requestedPath)
  const mime = documentMimeFor(path)
  const bytes = statSync(path).size
  const { maxFileBytes = PREVIEW_MAX_FILE_BYTES } = policy
  // Size is checked before the type, so a file that is both too large and unsupported fails with
  // "size".
  if (bytes > maxFileBytes) throw new PreviewPolicyError('size', `Preview file exceeds ${maxFileBytes} bytes`)
  if (mime === 'text/html') {
    if (bytes > PREVIEW_MAX_HTML_BYTES) throw new PreviewPolicyError('size', 'HTML preview exceeds 2 MB')
    return { kind: 'html', panel: 'browser', path, mime, bytes }
  }
  if (mime.startsWith('image/')) return { kind: 'image', panel: 'document', path, mime, bytes }
  if (mime === 'application/pdf') return { kind: 'pdf', panel: 'document', path, mime, bytes }
  throw new PreviewPolicyError('mime', `Preview MIME is not supported: ${mime}`)
}

/** Every server of this machine is open to previews, and of others those that the policy names. */
export function classifyPreviewUrl({ allowedUrlOrigins = [] }: PreviewPolicy, requestedUrl: string): PreviewTarget {
  const url = URL.parse(requestedUrl)
  if (!url) throw new PreviewPolicyError('url', `Invalid preview URL: ${requestedUrl}`)
  if (!/^https?:$/.test(url.protocol)) throw new PreviewPolicyError('url', 'Preview URL must use HTTP(S)')
  if (!['localhost', '127.0.0.1', '[::1]'].includes(url.hostname) && !allowedUrlOrigins.includes(url.origin)) {
    throw new PreviewPolicyError('url', `Preview URL is not allowed: ${url.origin}`)
  }
  return { kind: 'url', panel: 'browser', url: url.href, mime: 'text/html' }
}

/** Whether the path leads into the project's documents, whatever folders it passes on its way. */
export function isDocumentPreviewPath(projectRoot: string, path: string): boolean {
  // `resolve` folds ".." away first, so "docs/../secret.pdf" becomes "secret.pdf" and does not
  // count. The folder "docs" itself has no separator after it and does not count either.
  return relative(projectRoot, resolve(projectRoot, path)).startsWith(`docs${sep}`)
}

/**
 * The default limit is lower than the one for classifying: an image of 20,000,000 bytes is a valid
 * target, but reading it here needs a larger `maxBytes`.
 */
export function readPreviewBytes(target: PreviewTarget, maxBytes = READ_BYTES): Buffer {
  if (target.kind === 'url') throw new Error('Only file previews have readable bytes')
  if (statSync(target.path).size > maxBytes) throw new Error(`Preview content exceeds ${maxBytes} bytes`)
  return readFileSync(target.path)
}

/**
 * The messages for each way to fail, so that files and folders share the checks but not the words.
 */
interface Wanted extends Record<'linkedOutside' | 'missing' | 'notRelative' | 'outside', string> {
  isMeant(stats: Stats): boolean
}

function resolveInside({ projectRoot }: PreviewPolicy, path: string, wanted: Wanted): string {
  if (path === '' || path.includes('\0') || isAbsolute(path)) throw new PreviewPolicyError('path', wanted.notRelative)
  // The root is made real as well, or a project that is itself reached through a link would seem
  // to lie elsewhere than its files.
  const root = realpathSync.native(projectRoot)
  const candidate = join(root, normalize(path))
  if (!isPathInside(root, candidate)) throw new PreviewPolicyError('path', wanted.outside)
  const stats = lstatIfPresent(candidate)
  if (!stats || !wanted.isMeant(stats)) throw new PreviewPolicyError('path', wanted.missing)
  const realPath = realpathSync.native(candidate)
  // With "out" linking to a folder outside, "out/secret.pdf" passes the check of the text and
  // exists, and is caught only here.
  if (!isPathInside(root, realPath)) throw new PreviewPolicyError('path', wanted.linkedOutside)
  return realPath
}

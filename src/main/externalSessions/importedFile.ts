/*
 * Turns a saved JSON file into a title and a list of messages with text content. The path is
 * checked against the agent's scope while the file is being opened, and type and size are checked
 * on the opened handle before anything is read. Entries without a role or content are left out.
 */
import { basename, extname, resolve } from 'node:path'
import { findFileTargets, type PathScope, resolveRealPath } from '@loomdesk/engine-core/access'
import { type AgentToolContext, isRecord, parseJson } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { requireAccess } from '../documents/index.ts'
import { openJudgedFile } from '../files/index.ts'

const MAX_BYTES = 50_000_000

interface Place {
  folder: string
  /** The paths open to the agent that names the file. */
  scope: PathScope
  approvalGranted: AgentToolContext['approvalGranted']
}

/** Reads a conversation that somebody has saved as a list of messages. */
export async function extractFileMessages(path: string, { folder, scope, approvalGranted }: Place) {
  const locate = () => {
    const targets = findFileTargets({ path }, 'read', folder)
    if (targets !== 'unknown') requireAccess(targets, scope, approvalGranted)
    return resolveRealPath(resolve(folder, path))
  }
  const { handle, stats } = await openJudgedFile(locate).catch((error: unknown) => {
    throw hasErrorCode(error, 'ENOENT') ? new Error(`File not found: ${path}`) : error
  })
  // Closes the handle on every way out, also when a check below throws.
  await using _ = handle
  if (!stats.isFile()) throw new Error(`This is no file: ${path}`)
  if (stats.size > MAX_BYTES) throw new Error(`The file is larger than ${MAX_BYTES / 1_000_000} MB: ${path}`)
  const saved = parseJson(await handle.readFile('utf8'))
  if (saved === undefined) throw new Error(`Invalid JSON in file: ${path}`)
  // Anything but a list gives no messages and no error here, so the caller has to deal with an
  // empty conversation.
  const entries = Array.isArray(saved) ? saved.filter(isRecord) : []
  return {
    title: basename(path, extname(path)),
    messages: entries
      .filter((entry) => 'role' in entry && 'content' in entry)
      .map(({ role, content }) => ({
        role: String(role),
        content: typeof content === 'string' ? content : JSON.stringify(content),
      })),
  }
}

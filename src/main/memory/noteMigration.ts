/*
 * Copies the notes of a project into Markdown files of its memory folder and adds a line to the
 * index for each new file. A marker file, written after the last note, records the time up to
 * which notes count as moved; while it exists, the migration does nothing. Other code can set that
 * marker without migrating, or read its time to tell moved notes from later ones.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { formatMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { MemoryEntryKind, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { appendMemoryIndexEntry, ensureMemoryDir } from './memoryIndex.ts'
import { assertSafeMemoryPath } from './memoryPaths.ts'
import { readMemoryText } from './readMemoryText.ts'
import { toSlug } from '../../shared/slug.ts'

const MIGRATION_MARKER = '.notes-migrated'
const MAX_HOOK = 120

const memoryTypes: Record<MemoryEntryKind, string> = {
  decision: 'project',
  convention: 'feedback',
  workflow: 'feedback',
  fact: 'project',
  warning: 'project',
}

interface Migration {
  memoryDir: string
  projectKey: string
  notes: readonly ProjectMemoryEntry[]
  now: number
}

/** Makes memory files of a project's notes, once. The notes stay where they are. */
export async function migrateProjectMemoryEntries({ memoryDir, projectKey, notes, now }: Migration) {
  const marker = locateMarker(memoryDir, projectKey)
  const counts = { migrated: 0, skipped: 0 }
  // Without notes no marker is written either, so a later call that does bring some will still
  // migrate them.
  if (notes.length === 0 || existsSync(marker)) return counts
  await ensureMemoryDir(memoryDir)
  for (const [number, { kind, text, createdAt }] of notes.entries()) {
    const hook = toHook(text)
    // The position keeps two notes with the same opening words apart. "Ship on Friday." as the
    // second note becomes ship-on-friday-1, and a repeated run over the same list arrives at the
    // same names.
    const slug = `${toSlug(hook.slice(0, 40)) || 'note'}-${number}`
    const fileName = `${slug}.md`
    const path = assertSafeMemoryPath(join(memoryDir, fileName), memoryDir)
    const date = new Date(createdAt).toISOString().slice(0, 10)
    const header = { name: slug, description: hook, metadata: { type: memoryTypes[kind] } }
    const body = `\n${text.trim()}\n\n_Nota de proyecto anotada el ${date}, traída del almacén anterior._\n`
    // Each file and the index are written under locks of their own.
    const isNew = await withFileLock(path, () => {
      // Checked inside the lock, so no other holder of it can create the file between check and
      // write. An existing file is left as it is and counted as skipped.
      if (existsSync(path)) return false
      writeFileAtomic(path, formatMarkdownFrontmatter(header, body))
      return true
    })
    counts[isNew ? 'migrated' : 'skipped'] += 1
    if (isNew) await appendMemoryIndexEntry(memoryDir, { title: hook, fileName, hook: kind })
  }
  // Comes last, so a run that fails halfway is repeated and passes over the files it had already
  // made.
  await markAsMigrated(memoryDir, projectKey, now)
  return counts
}

/** Notes that are younger than the given time stay notes. */
export async function markAsMigrated(memoryDir: string, projectKey: string, until: number): Promise<void> {
  const marker = locateMarker(await ensureMemoryDir(memoryDir), projectKey)
  await withFileLock(marker, () => writeFileAtomic(marker, `${new Date(until).toISOString()}\n`))
}

/** Reads until when notes have become files of the memory. Nothing before the first has. */
export async function readMigrationTime(memoryDir: string, projectKey: string): Promise<number | undefined> {
  const time = Date.parse((await readMemoryText(locateMarker(memoryDir, projectKey))).trim())
  // Text that is not a date parses to NaN, which is reported as not migrated.
  return Number.isNaN(time) ? undefined : time
}

/** Several projects can share one memory. */
function locateMarker(memoryDir: string, projectKey: string): string {
  // Hashing gives a short name that is valid in a file system whatever characters the key
  // contains.
  return join(memoryDir, `${MIGRATION_MARKER}-${createHash('sha256').update(projectKey).digest('hex').slice(0, 8)}`)
}

function toHook(text: string): string {
  const line = text.replaceAll(/\s+/g, ' ').trim()
  // The ellipsis counts towards the limit: 119 characters and the sign make 120.
  return line.length > MAX_HOOK ? `${line.slice(0, MAX_HOOK - 1)}…` : line
}

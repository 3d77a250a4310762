import { randomUUID } from 'node:crypto'
import { createReadStream, type ReadStream, writeFileSync } from 'node:fs'
import { lstat, open, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  createDurableDirectory,
  hasErrorCode,
  renameOver,
  temporaryPath,
  withFileLock,
  writeJsonAtomic,
} from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { resolveSessionPath } from '../sessions/index.ts'
import { rewriteArtifactReferences } from './artifactReferences.ts'

/** What the manifest of every file says. The file stands beside it. */
export interface FileManifest {
  sessionId: string
  mimeType: string
  sizeBytes: number
  contentFile: string
}

const copiedManifest = z.looseObject({
  sessionId: z.string(),
  mimeType: z.string(),
  sizeBytes: z.number(),
  contentFile: z.string(),
  ownerId: z.string().optional(),
})

/** Bytes, or the path of a file on the same disk, which moves. */
type FileContent = string | Uint8Array | AsyncIterable<Uint8Array>

/** The files that sessions keep, each chat with its agents in a folder of its own. A file is there once it has its manifest. */
export class SessionFiles {
  readonly #sessionsDir: string

  constructor(sessionsDir: string) {
    this.#sessionsDir = sessionsDir
  }

  toolArtifactsDir(sessionId: string): string {
    return resolveSessionPath(this.#sessionsDir, sessionId, 'tool-artifacts')
  }

  /** Nobody else changes the files of the session meanwhile. */
  change<Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> {
    return withFileLock(this.toolArtifactsDir(sessionId), work)
  }

  async add(id: string, manifest: FileManifest, content: FileContent): Promise<void> {
    const path = this.#locate(id, manifest)
    createDurableDirectory(this.toolArtifactsDir(manifest.sessionId))
    if (typeof content === 'string') await moveWhole(content, path)
    else await writeFile(path, content, { flag: 'wx', mode: 0o600, flush: true })
    try {
      this.writeManifest(id, manifest)
    } catch (error) {
      if (typeof content === 'string') renameOver(path, content)
      else await rm(path, { force: true })
      throw error
    }
  }

  /** Copies a file to another session, which owns the copy. Answers its new id, or nothing when the file is gone. */
  async copy(id: string, from: string, to: string): Promise<string | undefined> {
    const manifest = await this.readManifest(from, id, copiedManifest)
    if (!manifest) return undefined
    const newId = `${id.slice(0, 'art_'.length)}${randomUUID()}`
    const content = await this.openContent(id, manifest)
    const copy = { ...rewriteArtifactReferences(manifest, new Map([[id, newId]])), sessionId: to }
    await this.add(newId, copy.ownerId === undefined ? copy : { ...copy, ownerId: to }, content)
    return newId
  }

  writeManifest(id: string, manifest: FileManifest): void {
    writeJsonAtomic(this.#manifestPath(manifest.sessionId, id), manifest, undefined, { mode: 0o600 })
  }

  /** Does not wait for the disk: a crash of the application loses nothing of it, a power failure may. */
  writeRecord(id: string, record: Pick<FileManifest, 'sessionId'>): void {
    const path = this.#manifestPath(record.sessionId, id)
    const temporary = temporaryPath(path)
    writeFileSync(temporary, JSON.stringify(record), { mode: 0o600 })
    renameOver(temporary, path)
  }

  /** Answers nothing when there is no such file. */
  async readManifest<Manifest>(
    sessionId: string,
    id: string,
    schema: z.ZodType<Manifest>,
  ): Promise<Manifest | undefined> {
    try {
      return schema.parse(JSON.parse(await readFile(this.#manifestPath(sessionId, id), 'utf8')))
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined
      throw error
    }
  }

  /** By their ids. One that is damaged hides none of the others. */
  async listManifests<Manifest>(
    sessionId: string,
    idForm: RegExp,
    schema: z.ZodType<Manifest>,
  ): Promise<Map<string, Manifest>> {
    const names = await readdir(this.toolArtifactsDir(sessionId)).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    })
    const ids = names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length))
    const found = ids
      .filter((id) => idForm.test(id))
      .map(async (id) => [id, await this.readManifest(sessionId, id, schema).catch(() => undefined)] as const)
    return new Map((await Promise.all(found)).flatMap(([id, manifest]) => (manifest ? [[id, manifest] as const] : [])))
  }

  /** Where the content of a file lies. A link would lead out of the session. */
  async locateContent(id: string, manifest: FileManifest): Promise<string> {
    const path = this.#locate(id, manifest)
    if (!(await lstat(path)).isFile()) throw new Error(`The content of ${id} is not a regular file.`)
    return path
  }

  async openContent(id: string, manifest: FileManifest): Promise<ReadStream> {
    return createReadStream(await this.locateContent(id, manifest))
  }

  async remove(id: string, manifest: FileManifest): Promise<void> {
    await rm(this.#locate(id, manifest), { force: true })
    await this.removeManifest(manifest.sessionId, id)
  }

  async removeManifest(sessionId: string, id: string): Promise<void> {
    await rm(this.#manifestPath(sessionId, id), { force: true })
  }

  #manifestPath(sessionId: string, id: string): string {
    return join(this.toolArtifactsDir(sessionId), `${id}.json`)
  }

  #locate(id: string, { sessionId, contentFile }: FileManifest): string {
    if (!contentFile.startsWith(`${id}.`) || !/^[\w.-]+$/.test(contentFile)) {
      throw new Error('Invalid artifact content filename')
    }
    return join(this.toolArtifactsDir(sessionId), contentFile)
  }
}

/** What it holds is on the disk before it has its new name. */
async function moveWhole(from: string, to: string): Promise<void> {
  const file = await open(from, 'r+')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
  renameOver(from, to)
}

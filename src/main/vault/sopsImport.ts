/*
 * Turns a folder of encrypted Markdown notes into vault entries in two steps. Preparing decrypts
 * the files, splits them at their headings and holds the result as the one current preview, of
 * which the caller gets ids, names and file names. Importing takes chosen ids back and hands their
 * values to the vault. A preview ends with its timer, a lock, the next preparation or the first
 * attempt to import, and the vault's generation must not have changed since preparation began.
 */
import { randomUUID } from 'node:crypto'
import { lstat, realpath } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import type { SopsPreview } from '@loomdesk/ipc/areas/vault'
import { LONGEST_ENTRY_NAME, LONGEST_SECRET } from '@loomdesk/ipc/constants/vault'
import { extractFromSops, findSopsFiles } from './sopsFiles.ts'
import type { VaultStore } from './vaultStore.ts'

const PREVIEW_MS = 5 * 60 * 1000

interface Section {
  id: string
  name: string
  /** The file that holds the secret. */
  file: string
  value: string
}

interface Preview {
  id: string
  sections: readonly Section[]
  generation: number
  expiresAt: number
  timer: NodeJS.Timeout
}

/** Brings encrypted notes into the vault. What it has decrypted stays in memory for some minutes, and for one import. */
export class SopsImport {
  readonly #vault: VaultStore
  readonly #now: () => number
  #preview: Preview | undefined
  #isPreparing = false

  constructor({ vault, now }: { vault: VaultStore; now: () => number }) {
    this.#vault = vault
    this.#now = now
    vault.onLock(() => this.forget())
  }

  /** Answers what the person can choose from. */
  async prepare(directory: string): Promise<SopsPreview> {
    if (this.#isPreparing) throw localizedError('Another SOPS import is being prepared.', 'vault.errors.sopsBusy')
    this.#isPreparing = true
    this.forget()
    try {
      // Noted before the slow decrypting and compared after it. A lock in between finds no preview
      // to forget yet, so this comparison has to keep a stale one from being stored.
      const { generation } = this.#vault
      // Fails early when the vault is locked, before anything is decrypted.
      this.#vault.readDocument()
      const sections = await readSections(directory)
      this.#requireGeneration(generation)
      const id = randomUUID()
      // Without `unref` the waiting timer would keep the process from ending.
      const timer = setTimeout(() => this.forget(), PREVIEW_MS).unref()
      this.#preview = { id, sections, generation, expiresAt: this.#now() + PREVIEW_MS, timer }
      return { id, sections: sections.map(({ id: sectionId, name, file }) => ({ id: sectionId, name, file })) }
    } finally {
      this.#isPreparing = false
    }
  }

  /** Adds the chosen ones, or none. No agent may use them until the person says so. */
  async import(previewId: string, ids: readonly string[]): Promise<number> {
    const preview = this.#preview
    // Forgotten before any check or wait, so a second import cannot take the same preview. A wrong
    // id uses it up too.
    this.forget()
    if (preview?.id !== previewId || this.#now() >= preview.expiresAt) {
      throw localizedError('Import preview expired. Prepare it again.', 'vault.errors.expired')
    }
    this.#requireGeneration(preview.generation)
    const chosen = preview.sections.filter(({ id }) => ids.includes(id))
    // An unknown or repeated id refuses the whole import: [a, a] finds one section for two ids.
    if (chosen.length !== ids.length || new Set(ids).size !== ids.length) {
      throw localizedError('Invalid import selection.', 'vault.errors.expired')
    }
    const tags = ['imported', 'sops']
    const added = await this.#vault.importEntries(
      chosen.map(({ name, value }) => ({ name, value, tags, environments: [], agentAllowed: false })),
    )
    return added.length
  }

  forget(): void {
    // A timer left running would later drop a newer preview before its time.
    clearTimeout(this.#preview?.timer)
    this.#preview = undefined
  }

  #requireGeneration(generation: number): void {
    if (generation === this.#vault.generation) return
    throw localizedError('Vault changed or was locked. Start the import again.', 'vault.errors.canceled')
  }
}

async function readSections(directory: string): Promise<Section[]> {
  // `lstat` does not follow links, so a link to a folder is refused. A missing path becomes
  // undefined and gets the same error.
  const isFolder = isAbsolute(directory) && (await lstat(directory).catch(() => undefined))?.isDirectory()
  if (!isFolder) throw localizedError('Use an absolute directory path.', 'vault.errors.sopsFolder')
  const sections: Section[] = []
  // The search needs a path without links, and a parent of the folder may still be one.
  for (const file of await findSopsFiles(await realpath(directory))) {
    sections.push(...(await extractFromSops(file, splitSections)))
  }
  return sections
}

/** Each heading of the second or third level begins one, which goes on to the next. */
export function splitSections(text: string, file: string): Section[] {
  const sections: { name: string; lines: string[] }[] = []
  // The run of characters that opened the current code block, or empty outside of one.
  let fence = ''
  for (const line of text.split(/\r?\n/)) {
    const [, run = '', rest = ''] = /^\s{0,3}(`{3,}|~{3,})(.*)$/.exec(line) ?? []
    // Inside a fence, and on the line that opens it, nothing counts as a heading.
    const title = fence || run ? '' : readTitle(line)
    if (run && !fence) fence = run
    else if (run && run[0] === fence[0] && run.length >= fence.length && rest.trim() === '') fence = ''
    if (title) sections.push({ name: title, lines: [line] })
    else if (!line.startsWith('<!-- ORIGEN:')) sections.at(-1)?.lines.push(line)
  }
  if (sections.length === 0) {
    throw localizedError('An encrypted file has no supported Markdown sections.', 'vault.errors.sopsEmpty', { file })
  }
  return sections.map(({ name, lines }) => {
    // The heading line stays part of the value, so a secret is never blank even if nothing follows
    // its heading.
    const value = lines.join('\n').trimEnd()
    if (name.length > LONGEST_ENTRY_NAME || value.length > LONGEST_SECRET) {
      throw localizedError('A SOPS section exceeds the supported size.', 'vault.errors.sopsSize')
    }
    return { id: randomUUID(), name, file, value }
  })
}

/**
 * Closing hashes are cut off, so '### Server ##' gives 'Server'. What is no heading, or has
 * nothing but hashes for a title, gives the empty text and begins no section.
 */
function readTitle(line: string): string {
  const [, title = ''] = /^#{2,3}\s+(.+)$/.exec(line) ?? []
  return title
    .trimEnd()
    .replace(/\s*#+$/, '')
    .trim()
}

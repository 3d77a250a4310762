import { formatError, isRecord } from '@loomdesk/engine-shared/browser'
import type { DocumentBlock, Project } from '@loomdesk/ipc/areas/project'
import { i18n } from '../../i18n/index.ts'
import { newId, readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'
import { readProjectAccessFailure } from '../projects/projectFailure.ts'
import { projectOf, updateProject } from '../projects/projects.ts'
import { readSection, replaceSection, type WrittenSection } from './sections.ts'

interface SectionDraft {
  /** What the section held when the person began, or when they last read what others have written. */
  base: readonly DocumentBlock[]
  rows: readonly DocumentBlock[]
  isSaving: boolean
  /** Why it could not be saved. */
  error: string | null
  /** What others have written meanwhile. */
  theirs: readonly DocumentBlock[] | null
}

/** What the person writes into one section of a project's document. It stays while they look at something else, and after a restart. */
export class SectionEditor extends Store<SectionDraft | undefined> {
  readonly #projectId: string
  readonly #section: WrittenSection

  constructor(projectId: string, section: WrittenSection) {
    const storageKey = `loomdesk.project-section.${projectId}.${section}`
    super(readStoredDraft(storageKey))
    this.#projectId = projectId
    this.#section = section
    this.subscribe(() => {
      const draft = this.getState()
      writeStorage(storageKey, draft ? JSON.stringify({ base: draft.base, rows: draft.rows }) : null)
    })
  }

  open(blocks: readonly DocumentBlock[]): void {
    const rows = blocks.length > 0 ? blocks : [{ id: newId(), text: '' }]
    this.set({ base: blocks, rows, isSaving: false, error: null, theirs: null })
  }

  write(id: string, text: string): void {
    this.#change((rows) => rows.map((row) => (row.id === id ? { id, text } : row)))
  }

  addRow(): void {
    this.#change((rows) => [...rows, { id: newId(), text: '' }])
  }

  readonly cancel = (): void => this.set(undefined)

  /** What others have written here meanwhile is shown before it is replaced. Their changes elsewhere are no obstacle. */
  readonly save = async (): Promise<void> => {
    const draft = this.getState()
    if (!draft || draft.isSaving) return
    this.set({ ...draft, isSaving: true, error: null })
    try {
      this.set(await this.#replace(draft))
    } catch (error) {
      this.set({ ...draft, error: formatError(error) })
    }
  }

  /** Answers what is left to do: nothing, unless others have written here. */
  async #replace(draft: SectionDraft): Promise<SectionDraft | undefined> {
    const reading = projectOf(this.#projectId)
    for (;;) {
      const project = reading.current
      if (!project) return { ...draft, error: i18n.t('project.error.not_found') }
      const { version, document } = project
      const theirs = readSection(document, this.#section)
      if (!isSame(theirs, draft.base)) {
        return { ...draft, base: theirs, theirs, error: i18n.t('project.error.conflict') }
      }
      const blocks = draft.rows.filter(({ text }) => text.trim())
      const changed = replaceSection(document, this.#section, blocks)
      if (await this.#send({ version, document: changed })) return undefined
    }
  }

  /** Answers whether it was saved. Otherwise a newer version is there. */
  async #send(changes: Pick<Project, 'version' | 'document'>): Promise<boolean> {
    const { current, reload } = projectOf(this.#projectId)
    try {
      await updateProject({ projectId: this.#projectId, ...changes })
      return true
    } catch (error) {
      if (readProjectAccessFailure(error) !== 'conflict') throw error
      await reload()
      if (projectOf(this.#projectId).current?.version === current?.version) throw error
      return false
    }
  }

  #change(edit: (rows: readonly DocumentBlock[]) => readonly DocumentBlock[]): void {
    const draft = this.getState()
    if (draft) this.set({ ...draft, rows: edit(draft.rows) })
  }
}

function readStoredDraft(storageKey: string): SectionDraft | undefined {
  const stored = readStoredJson(storageKey)
  if (!isRecord(stored) || !isBlocks(stored.base) || !isBlocks(stored.rows)) return undefined
  return { base: stored.base, rows: stored.rows, isSaving: false, error: null, theirs: null }
}

function isBlocks(value: unknown): value is DocumentBlock[] {
  return Array.isArray(value) && value.every((block) => isRecord(block) && typeof block.text === 'string')
}

const isSame = (some: readonly DocumentBlock[], others: readonly DocumentBlock[]) =>
  some.length === others.length &&
  some.every(({ id, text }, index) => others[index]?.id === id && others[index].text === text)

const editors = storePerKey((key) => {
  const [projectId, section] = JSON.parse(key) as [string, WrittenSection]
  return new SectionEditor(projectId, section)
})

export const sectionEditorOf = (projectId: string, section: WrittenSection): SectionEditor =>
  editors(JSON.stringify([projectId, section]))

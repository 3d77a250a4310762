import { Compartment, EditorState, type Text } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { indentUnit } from '@codemirror/language'
import { formatError } from '@loomdesk/engine-shared/browser'
import type { FileReading } from '@loomdesk/ipc/areas/fs'
import { invoke, Refusal } from '../../ipc/index.ts'
import { Store } from '../../store/index.ts'
import { findLanguage } from './codeLanguage.ts'
import { findIndent, findLineBreaks, joinLines, type LineBreaks } from './documentText.ts'
import { editorSetup } from './editorSetup.ts'

/** What a tab shows of its file. */
export type DocumentState =
  | { kind: 'reading' }
  | { kind: 'text'; isUnsaved: boolean; isSaving: boolean; problem?: SaveProblem }
  | { kind: 'image'; dataUrl: string }
  | { kind: 'binary' }
  | { kind: 'tooLarge' }
  | { kind: 'failed'; message: string }

/** Why a text could not be saved: another one is in the file, there is no file any more, or what the failure said. */
type SaveProblem = { kind: 'changed' } | { kind: 'gone' } | { kind: 'failed'; message: string }

/** One open file: its text with all that was undone and marked in it, whether it is on screen or not. */
export class FileDocument {
  readonly sessionId: string
  readonly path: string
  readonly store = new Store<DocumentState>({ kind: 'reading' })
  #view: EditorView | undefined
  /** The text as it stands in the file. */
  #saved: Text | undefined
  #file: Pick<FileReading, 'encoding' | 'digest'> | undefined
  #lineBreaks: LineBreaks = '\n'
  /** Reading and saving take turns, so that neither takes the other's text for somebody else's. */
  #lane: Promise<void>
  #lineToReveal: number | undefined
  #scroll: ReturnType<EditorView['scrollSnapshot']> | undefined

  constructor(sessionId: string, path: string) {
    this.sessionId = sessionId
    this.path = path
    this.#lane = this.#read()
  }

  /** Puts the editor on the page. Answers a function that takes it away again. */
  show(place: HTMLElement): () => void {
    const view = this.#view
    if (!view) return () => {}
    place.append(view.dom)
    if (this.#scroll) view.dispatch({ effects: this.#scroll })
    this.#revealLine()
    return () => {
      this.#scroll = view.scrollSnapshot()
      view.dom.remove()
    }
  }

  focus(): void {
    this.#view?.focus()
  }

  /** Brings a line into view as soon as there is one. */
  reveal(line: number): void {
    this.#lineToReveal = line
    this.#revealLine()
  }

  save(): Promise<void> {
    return this.#inTurn(() => this.#save())
  }

  dispose(): void {
    this.#view?.destroy()
  }

  async #read(): Promise<void> {
    const { sessionId, path } = this
    try {
      const reading = await invoke('fs:read', { sessionId, path })
      if (reading.binary) await this.#readPicture()
      else if (reading.truncated) this.store.set({ kind: 'tooLarge' })
      else this.#open(reading)
    } catch (error) {
      this.store.set({ kind: 'failed', message: formatError(error) })
    }
  }

  async #readPicture(): Promise<void> {
    const { sessionId, path } = this
    try {
      const { dataUrl } = await invoke('fs:readAttachment', { sessionId, path })
      this.store.set({ kind: 'image', dataUrl })
    } catch {
      this.store.set({ kind: 'binary' })
    }
  }

  #open({ content, encoding, digest }: FileReading): void {
    this.#lineBreaks = findLineBreaks(content)
    const language = new Compartment()
    this.#view = new EditorView({
      state: EditorState.create({
        doc: content,
        extensions: [
          keymap.of([{ key: 'Mod-s', run: () => (void this.save(), true), preventDefault: true }]),
          editorSetup,
          this.#lineBreaks === 'mixed' ? EditorState.lineSeparator.of('\n') : [],
          indentUnit.of(findIndent(content)),
          language.of([]),
          EditorView.contentAttributes.of({ 'aria-label': this.path, 'data-global-shortcuts': '' }),
          EditorView.updateListener.of(({ docChanged }) => docChanged && this.#noteChange()),
        ],
      }),
    })
    this.#saved = this.#view.state.doc
    this.#file = { encoding, digest }
    this.store.set({ kind: 'text', isUnsaved: false, isSaving: false })
    void findLanguage(this.path)
      ?.load()
      .then((support) => this.#view?.dispatch({ effects: language.reconfigure(support) }))
  }

  async #save(): Promise<void> {
    const { sessionId, path } = this
    const text = this.#view?.state.doc
    if (!text || !this.#file) return
    this.#change({ isSaving: true })
    try {
      const content = joinLines(text, this.#lineBreaks)
      const { digest } = await invoke('fs:write', { sessionId, path, content, ...this.#file })
      this.#saved = text
      this.#file = { ...this.#file, digest }
      this.#change({ isSaving: false, isUnsaved: this.#isUnsaved(), problem: undefined })
    } catch (error) {
      this.#change({ isSaving: false, problem: describeProblem(error) })
    }
  }

  #noteChange(): void {
    this.#change({ isUnsaved: this.#isUnsaved() })
  }

  #isUnsaved(): boolean {
    return !this.#view!.state.doc.eq(this.#saved!)
  }

  #change(changes: Partial<Extract<DocumentState, { kind: 'text' }>>): void {
    const state = this.store.getState()
    if (state.kind === 'text') this.store.set({ ...state, ...changes })
  }

  #revealLine(): void {
    const view = this.#view
    if (this.#lineToReveal === undefined || !view?.dom.isConnected) return
    const { doc } = view.state
    const { from } = doc.line(Math.min(Math.max(1, this.#lineToReveal), doc.lines))
    this.#lineToReveal = undefined
    view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: 'center' }) })
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    this.#lane = this.#lane.then(work)
    return this.#lane
  }
}

function describeProblem(error: unknown): SaveProblem {
  if (error instanceof Refusal && error.code === 'files.conflict') return { kind: 'changed' }
  if (error instanceof Refusal && error.code === 'files.gone') return { kind: 'gone' }
  return { kind: 'failed', message: formatError(error) }
}

const documents = new Map<string, FileDocument>()

/** The document of an open file. It lives until its tab is closed. */
export function documentOf(sessionId: string, path: string): FileDocument {
  const key = `${sessionId}/${path}`
  const document = documents.get(key) ?? new FileDocument(sessionId, path)
  documents.set(key, document)
  return document
}

export function forgetDocument(sessionId: string, path: string): void {
  documents.get(`${sessionId}/${path}`)?.dispose()
  documents.delete(`${sessionId}/${path}`)
}

import type { Text } from '@codemirror/state'
import { formatError } from '@loomdesk/engine-shared/browser'
import type { FileReading, TextEncoding } from '@loomdesk/ipc/areas/fs'
import { Refusal } from '../../ipc/index.ts'
import { Store } from '../../store/index.ts'
import { CodeEditor } from './codeEditor.ts'
import { findIndent, findLineBreaks, joinLines, type LineBreaks, splitLines } from './documentText.ts'
import { deleteFileDraft, type FileDraft, readFileDraft, saveFileDraft } from './fileDrafts.ts'
import type { FileSource, ReadingOptions } from './fileSource.ts'
import { describeProblem, type SaveProblem } from './saveProblem.ts'

/** What a tab shows of its file. */
type DocumentState =
  | { kind: 'reading' }
  | TextState
  | { kind: 'image'; dataUrl: string }
  | { kind: 'binary' }
  | { kind: 'tooLarge' }
  | { kind: 'missing' }
  | { kind: 'failed'; message: string }

interface TextState {
  kind: 'text'
  editor: CodeEditor
  /** What the file held when it was last read or saved. */
  saved: Text
  /** Nobody may write the file. */
  isReadOnly: boolean
  isUnsaved: boolean
  isSaving: boolean
  problem?: SaveProblem
}

/** The file that the text was read from, or last saved to. */
interface Origin {
  text: Text
  lineBreaks: LineBreaks
  encoding: TextEncoding
  digest: string | null
}

/** A pause in the writing after which the text is kept for the next start. */
const KEPT_AFTER_MS = 300

/** Longer than a press that opens a file. It is read from the press on, and shown with the release. */
const PRESS_MS = 500

/** After this time, what has just been drawn is on the screen. */
const PICTURE_MS = 50

/** An open file. Its text stays as the person left it, on screen or not, until the file is closed. */
export class FileDocument {
  readonly #source: FileSource
  readonly #store = new Store<DocumentState>({ kind: 'reading' })
  readonly getState = this.#store.getState
  readonly subscribe = this.#store.subscribe
  #origin: Origin | undefined
  /** Reading and saving take turns, so that neither takes the other's text for somebody else's. */
  #lane: Promise<void> = Promise.resolve()
  #keeping: ReturnType<typeof setTimeout> | undefined

  constructor(source: FileSource) {
    this.#source = source
    void this.#inTurn(() => this.#open())
  }

  /** Does something with the editor once the file has been read. Of a file that is no text there is none. */
  async withEditor(work: (editor: CodeEditor) => void): Promise<void> {
    await this.#lane
    const state = this.getState()
    if (state.kind === 'text') work(state.editor)
  }

  async save(): Promise<void> {
    await this.#inTurn(async () => {
      const state = this.getState()
      if (state.kind === 'text' && (state.isUnsaved || state.problem)) await this.#save()
    })
  }

  /** Follows the file, unless the person has written something meanwhile. */
  refresh(): Promise<void> {
    return this.#inTurn(() => (this.getState().kind === 'text' ? this.#follow() : this.#open()))
  }

  /** Saves the text over the one that somebody else has written. That can be had back with "undo". */
  overwrite(): Promise<void> {
    return this.#inTurn(async () => {
      const reading = await this.#read()
      const state = this.getState()
      if (state.kind !== 'text') return
      const { editor } = state
      const own = editor.text
      if (reading && isEditable(reading)) {
        editor.replace(toOrigin(reading).text, { canBeUndone: true })
        editor.replace(own, { canBeUndone: true })
      }
      this.#origin!.digest = reading?.digest ?? null
      await this.#save()
    })
  }

  /** Gives the text up for the one that somebody else has written. It can be had back with "undo". */
  takeOther(): Promise<void> {
    return this.#inTurn(async () => {
      const reading = await this.#read()
      if (reading) await this.#take(reading, { canBeUndone: true })
      else this.#change({ problem: { kind: 'gone' } })
    })
  }

  /** Writes the text into a file that is not there yet. */
  async copyTo(target: FileSource): Promise<void> {
    await this.#lane
    const state = this.getState()
    if (state.kind !== 'text') return
    const { lineBreaks, encoding } = this.#origin!
    await target.write({ content: joinLines(state.editor.text, lineBreaks), encoding, digest: null })
  }

  /** Keeps what is not saved for the next start, at once when it was about to. */
  keep(): void {
    if (this.#keeping === undefined) return
    clearTimeout(this.#keeping)
    this.#keeping = undefined
    const state = this.getState()
    if (state.kind !== 'text') return
    const { encoding, digest, lineBreaks } = this.#origin!
    const kept = state.isUnsaved
      ? saveFileDraft(this.#source, { content: joinLines(state.editor.text, lineBreaks), encoding, digest })
      : deleteFileDraft(this.#source)
    // Where the page may store nothing, it works without.
    kept.catch(() => {})
  }

  /** Gives up what is not saved. */
  dispose(): void {
    clearTimeout(this.#keeping)
    deleteFileDraft(this.#source).catch(() => {})
    // Reading and saving that have begun still use the editor, and could store its text again.
    void this.#inTurn(async () => {
      clearTimeout(this.#keeping)
      this.#disposeEditor()
    })
  }

  #disposeEditor(): void {
    const state = this.getState()
    if (state.kind === 'text') state.editor.dispose()
  }

  async #open(): Promise<void> {
    try {
      const keptDraft = readFileDraft(this.#source).catch(() => undefined)
      const first = await this.#read({ beginning: true })
      // A long text can be read before the whole of it is there.
      const preview =
        first?.isBeginning && this.#edit(toOrigin(first), { isReadOnly: first.isReadOnly, isPreview: true })
      // Lets the page draw first: the rest of the text blocks it for a moment.
      if (preview) {
        await Promise.race([preview.firstShown, wait(PRESS_MS)])
        await wait(PICTURE_MS)
      }
      const [reading, draft] = await Promise.all([preview ? this.#read() : first, keptDraft])
      if (draft) this.#restore(draft, reading)
      else if (!reading) this.#store.set({ kind: 'missing' })
      else if (!preview) await this.#show(reading)
      else {
        await this.#take(reading, { canBeUndone: false })
        if (!reading.isReadOnly) preview.allowWriting()
      }
    } catch (error) {
      this.#store.set({ kind: 'failed', message: formatError(error) })
    }
  }

  async #follow(): Promise<void> {
    const reading = await this.#read({ known: this.#origin!.digest ?? undefined })
    const state = this.getState()
    if (state.kind !== 'text') return
    if (reading?.digest === this.#origin!.digest) this.#change({ problem: undefined })
    else if (state.isUnsaved) return
    else if (reading) await this.#take(reading, { canBeUndone: false })
    else this.#change({ problem: { kind: 'gone' } })
  }

  async #show(reading: FileReading): Promise<void> {
    if (isEditable(reading)) this.#edit(toOrigin(reading), reading)
    else this.#store.set(reading.binary ? await this.#readPicture() : { kind: 'tooLarge' })
  }

  async #readPicture(): Promise<DocumentState> {
    try {
      return { kind: 'image', dataUrl: await this.#source.readPicture() }
    } catch {
      return { kind: 'binary' }
    }
  }

  #edit(origin: Origin, { isReadOnly = false, isPreview = false } = {}): CodeEditor {
    this.#disposeEditor()
    this.#origin = origin
    const editor = new CodeEditor({
      path: this.#source.path,
      text: origin.text,
      indent: findIndent(origin.text),
      isReadOnly: isReadOnly || isPreview,
      onChange: () => this.#noteChange(),
    })
    this.#store.set({ kind: 'text', editor, saved: origin.text, isReadOnly, isUnsaved: false, isSaving: false })
    return editor
  }

  /** Goes on where the last page ended. Undoing leads to what is in the file. */
  #restore({ content, ...draft }: FileDraft, reading: FileReading | undefined): void {
    const isInFile = reading !== undefined && isEditable(reading)
    const origin = isInFile ? toOrigin(reading) : toOrigin({ ...draft, content: '' })
    const text = splitLines(content, findLineBreaks(content))
    const editor = this.#edit(origin)
    if (isInFile && text.eq(origin.text)) return
    this.#origin = { ...origin, digest: draft.digest }
    editor.replace(text, { canBeUndone: true })
    if (reading?.digest !== draft.digest) this.#change({ problem: { kind: reading ? 'changed' : 'gone' } })
  }

  async #take(reading: FileReading, how: { canBeUndone: boolean }): Promise<void> {
    const state = this.getState()
    if (state.kind !== 'text') return
    if (!isEditable(reading)) {
      state.editor.dispose()
      await this.#show(reading)
      return
    }
    const origin = toOrigin(reading)
    state.editor.replace(origin.text, how)
    // The editor's own text is quickly told from a later one.
    this.#origin = { ...origin, text: state.editor.text }
    this.#noteChange()
    this.#change({ problem: undefined, saved: state.editor.text })
  }

  async #save(): Promise<void> {
    const state = this.getState()
    if (state.kind !== 'text') return
    const { text } = state.editor
    const { lineBreaks, encoding, digest } = this.#origin!
    this.#change({ isSaving: true })
    try {
      const content = joinLines(text, lineBreaks)
      const written = await this.#source.write({ content, encoding, digest })
      this.#origin = { text, lineBreaks, encoding, digest: written.digest }
      this.#change({ problem: undefined, saved: text })
    } catch (error) {
      this.#change({ problem: describeProblem(error) })
    }
    this.#change({ isSaving: false })
    this.#noteChange()
  }

  /** Reads the file. Undefined when there is none. */
  async #read(how?: ReadingOptions): Promise<FileReading | undefined> {
    try {
      return await this.#source.read(how)
    } catch (error) {
      if (error instanceof Refusal && error.code === 'files.missing') return undefined
      throw error
    }
  }

  #noteChange(): void {
    const state = this.getState()
    if (state.kind !== 'text') return
    this.#change({ isUnsaved: !state.editor.text.eq(this.#origin!.text) })
    clearTimeout(this.#keeping)
    this.#keeping = setTimeout(() => this.keep(), KEPT_AFTER_MS)
  }

  #change(changes: Partial<Omit<TextState, 'kind'>>): void {
    const state = this.getState()
    if (state.kind !== 'text') return
    const isOther = Object.entries(changes).some(([key, value]) => state[key as keyof TextState] !== value)
    if (isOther) this.#store.set({ ...state, ...changes })
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    this.#lane = this.#lane.then(work).catch((error: unknown) => this.#change({ problem: describeProblem(error) }))
    return this.#lane
  }
}

const wait = (duration: number) => new Promise((resolve) => setTimeout(resolve, duration))

const isEditable = ({ binary, truncated }: FileReading) => !binary && !truncated

function toOrigin({ content, encoding, digest }: Pick<FileReading, 'content' | 'encoding'> & Pick<Origin, 'digest'>) {
  const lineBreaks = findLineBreaks(content)
  return { text: splitLines(content, lineBreaks), lineBreaks, encoding, digest } satisfies Origin
}

import { isolateHistory, undo } from '@codemirror/commands'
import { indentUnit } from '@codemirror/language'
import { diff } from '@codemirror/merge'
import { Compartment, EditorState, Text, Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { isTouch } from '../ui/index.ts'
import { findLanguage } from './codeLanguage.ts'
import { editorSetup } from './editorSetup.ts'

interface CodeEditorNeeds {
  /** Names the editor, and tells the language of its text. */
  path: string
  text: Text
  /** One step of indentation. */
  indent: string
  /** Until `allowWriting` is called. */
  isReadOnly: boolean
  onChange(): void
}

/** A text with its cursor and all that can be undone in it. It goes on while it is nowhere on the page. */
export class CodeEditor {
  readonly #view: EditorView
  readonly #writing = new Compartment()
  readonly #firstShown = Promise.withResolvers<void>()
  #isShown = false
  #lineToReveal: number | undefined
  #awaitsFocus = false
  /** Where the text stood when it was last on the page. */
  #scroll: ReturnType<EditorView['scrollSnapshot']> | undefined

  constructor({ path, text, indent, isReadOnly, onChange }: CodeEditorNeeds) {
    const found = findLanguage(path)
    const language = new Compartment()
    this.#view = new EditorView({
      state: EditorState.create({
        doc: text,
        extensions: [
          editorSetup,
          indentUnit.of(indent),
          language.of(found?.support ?? []),
          this.#writing.of(EditorState.readOnly.of(isReadOnly)),
          // On touch screens, long lines wrap instead of scrolling sideways.
          isTouch() || isProse(path) ? EditorView.lineWrapping : [],
          EditorView.contentAttributes.of({ 'aria-label': path, 'data-global-shortcuts': '', tabindex: '0' }),
          EditorView.updateListener.of(({ docChanged, changes }) => {
            if (!docChanged) return
            this.#scroll = this.#scroll?.map(changes)
            onChange()
          }),
        ],
      }),
    })
    if (!found || found.support) return
    // Without a connection the text stays plain.
    found.load().then(
      (support) => this.#view.dispatch({ effects: language.reconfigure(support) }),
      () => {},
    )
  }

  get text(): Text {
    return this.#view.state.doc
  }

  /** Resolves when it has come onto the page for the first time. */
  get firstShown(): Promise<void> {
    return this.#firstShown.promise
  }

  /** Answers a function that takes it from the page again. */
  show(place: HTMLElement): () => void {
    place.append(this.#view.dom)
    this.#isShown = true
    this.#firstShown.resolve()
    if (this.#scroll) this.#view.dispatch({ effects: this.#scroll })
    this.#scroll = undefined
    if (this.#lineToReveal !== undefined) this.reveal(this.#lineToReveal)
    if (this.#awaitsFocus) this.focus()
    return () => {
      this.#scroll = this.#view.scrollSnapshot()
      this.#isShown = false
      this.#view.dom.remove()
    }
  }

  /** Puts the cursor into it, as soon as it is on the page. */
  focus(): void {
    this.#awaitsFocus = !this.#isShown
    this.#view.focus()
  }

  /** Brings a line into view, as soon as it is on the page. Lines are counted from 1. */
  reveal(line: number): void {
    this.#lineToReveal = this.#isShown ? undefined : line
    if (!this.#isShown) return
    const { from } = this.text.line(Math.min(Math.max(1, line), this.text.lines))
    this.#view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: 'center' }) })
  }

  allowWriting(): void {
    this.#view.dispatch({ effects: this.#writing.reconfigure(EditorState.readOnly.of(false)) })
  }

  undo(): void {
    undo(this.#view)
  }

  /** Changes no more than what differs, so that the cursor and the lines in sight stay where they are. */
  replace(text: Text, { canBeUndone }: { canBeUndone: boolean }): void {
    const changes = diff(this.text.toString(), text.toString(), { scanLimit: 500, timeout: 200 })
    this.#view.dispatch({
      changes: changes.map(({ fromA, toA, fromB, toB }) => ({ from: fromA, to: toA, insert: text.slice(fromB, toB) })),
      annotations: canBeUndone ? isolateHistory.of('full') : Transaction.addToHistory.of(false),
    })
  }

  /** Changes the text in one step that can be undone. */
  rewrite(change: (text: string) => string): void {
    const text = this.text.toString()
    const changed = change(text)
    if (changed !== text) this.replace(Text.of(changed.split('\n')), { canBeUndone: true })
  }

  dispose(): void {
    this.#view.destroy()
  }
}

const isProse = (path: string) => /\.(md|markdown|txt)$/i.test(path)

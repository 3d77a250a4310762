import { LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { EditorView, lineNumbers } from '@codemirror/view'

/** Puts a button on the page that shows the text in the editor's library, with numbers, colours and nothing else. */
export async function offerBareEditor(text: string): Promise<void> {
  const language = await LanguageDescription.matchFilename(languages, 'a.ts')!.load()
  const button = document.createElement('button')
  const place = document.createElement('div')
  button.textContent = 'Bare editor'
  button.style.cssText = 'position: fixed; inset: 0 auto auto 0; z-index: 100'
  place.style.cssText = 'position: fixed; inset: 0 0 0 60%; z-index: 100; background: white'
  button.addEventListener('click', () => {
    document.body.append(place)
    const view = new EditorView({ doc: text, parent: place, extensions: [lineNumbers(), language] })
    view.dom.style.height = '100%'
  })
  document.body.append(button)
}

export function removeBareEditor(): void {
  document.querySelector('.cm-editor')?.parentElement?.remove()
}

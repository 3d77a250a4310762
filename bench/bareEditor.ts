import { LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { EditorView, lineNumbers } from '@codemirror/view'

/** The editor's library with numbers, colours and nothing else. Answers the milliseconds until the text is in a picture. */
export async function showBareEditor(text: string): Promise<number> {
  const language = await LanguageDescription.matchFilename(languages, 'a.ts')!.load()
  const place = document.createElement('div')
  place.style.cssText = 'position: fixed; inset: 0 0 0 60%; z-index: 100; background: white'
  document.body.append(place)
  const started = performance.now()
  const view = new EditorView({ doc: text, parent: place, extensions: [lineNumbers(), language] })
  view.dom.style.height = '100%'
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  const duration = performance.now() - started
  view.destroy()
  place.remove()
  return duration
}

import type { ParseKeys } from 'i18next'
import { i18n } from '../../i18n/index.ts'

/** What the editor says by itself, by its own English words. */
const keys: Record<string, ParseKeys> = {
  Find: 'editor.find',
  Replace: 'editor.replace',
  next: 'editor.next',
  previous: 'editor.previous',
  all: 'editor.all',
  'match case': 'editor.matchCase',
  regexp: 'editor.regexp',
  'by word': 'editor.byWord',
  replace: 'editor.replaceNext',
  'replace all': 'editor.replaceAll',
  close: 'common.close',
  'Go to line': 'editor.goToLine',
  go: 'editor.go',
  'current match': 'editor.currentMatch',
  'on line': 'editor.onLine',
  'replaced match on line $': 'editor.replacedOnLine',
  'replaced $ matches': 'editor.replacedMatches',
  'Selection deleted': 'editor.selectionDeleted',
  'Control character': 'editor.controlCharacter',
}

/** Looked up when they are said, in the language that the person has by then. */
export const editorPhrases: Record<string, string> = Object.defineProperties(
  {},
  Object.fromEntries(Object.entries(keys).map(([phrase, key]) => [phrase, { get: () => i18n.t(key) }])),
)

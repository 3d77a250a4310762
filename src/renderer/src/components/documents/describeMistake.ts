/*
 * Turns the Spanish message of a LoomDoc error into a sentence in the interface's language. A
 * message is recognized by its beginning, and what follows goes into the translation as its value.
 */
import type { LoomDocError } from '../../../../shared/loomDoc.ts'
import { i18n } from '../../i18n/index.ts'

type MistakeKey =
  `documents.mistakes.${'openFrontmatter' | 'entry' | 'key' | 'active' | 'protocol' | 'outside' | 'directive' | 'version'}`

/** What agents are told as it is, people read in their language. */
const texts: readonly [message: string, key: MistakeKey][] = [
  ['El frontmatter no tiene cierre ---', 'documents.mistakes.openFrontmatter'],
  ['Entrada de frontmatter inválida', 'documents.mistakes.entry'],
  ['Clave de frontmatter inválida: ', 'documents.mistakes.key'],
  ['HTML ejecutable, plantilla o contenido activo no permitido', 'documents.mistakes.active'],
  ['Protocolo no permitido en enlace: ', 'documents.mistakes.protocol'],
  ['Referencia fuera de docs/: ', 'documents.mistakes.outside'],
  ['Directiva LoomDoc desconocida: ', 'documents.mistakes.directive'],
  ['Versión LoomDoc no soportada: ', 'documents.mistakes.version'],
]

export function describeMistake({ message }: LoomDocError): string {
  // “Clave de frontmatter inválida: color” gives the value “color”. A message with no known
  // beginning leaves key undefined and is shown as it came.
  const [known = '', key] = texts.find(([beginning]) => message.startsWith(beginning)) ?? []
  return key ? i18n.t(key, { value: message.slice(known.length) }) : message
}

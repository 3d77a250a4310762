import { existsSync } from 'node:fs'
import { join } from 'node:path'

const command = /^(?:abre|abrir|open|navega(?:\s+a)?|ve\s+a)\s+(?:(?:el|la)\s+)?(?:p[aá]gina\s+)?(\S+?)[.!]?$/i

/** The address that a message names which asks for nothing but to open one page. A file of the folder is none. */
export function directNavigationUrl(text: string, folder: string): string | undefined {
  const [, word] = command.exec(text.trim()) ?? []
  if (word === undefined) return undefined
  const hasScheme = /^https?:\/\//i.test(word)
  if (!hasScheme && (!isHost(word) || existsSync(join(folder, word)))) return undefined
  const url = URL.parse(hasScheme ? word : `https://${word}`)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined
}

/** "Open settings" means no page. */
function isHost(word: string): boolean {
  return /^[^/:.]+(\.[^/:.]+)+(:\d+)?([/?#]|$)/.test(word)
}

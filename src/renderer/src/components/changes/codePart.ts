import { Store } from '../../store/index.ts'
import type { DiffLine } from '../chat/chatEvent.ts'
import { nextPicture } from './nextPicture.ts'

/** A piece of a line. Without a class it has the colour of the text around it. */
interface Span {
  text: string
  className?: string
}

type Colours = ReadonlyMap<DiffLine, readonly Span[]>

/**
 * Lines of one file that stand together. They get their colours when the first of them comes into sight, unless they have all
 * left it again by then.
 */
export type CodePart = Store<Colours | undefined>

export function createCodePart(path: string, lines: readonly DiffLine[]): CodePart {
  const part: CodePart = new Store<Colours | undefined>(undefined, () => {
    const inSight = new AbortController()
    // Without its parser, code is read as it stands.
    if (!part.getState()) void colour(path, lines, inSight.signal).then(part.set, () => {})
    return () => inSight.abort()
  })
  return part
}

async function colour(path: string, lines: readonly DiffLine[], signal: AbortSignal): Promise<Colours | undefined> {
  await nextPicture()
  const { codeColours, findLanguage, highlightTree, StyleModule } = await import('./codeParsers.ts')
  const support = await findLanguage(path)?.load()
  if (!support) return undefined
  signal.throwIfAborted()
  if (codeColours.module) StyleModule.mount(document, codeColours.module)
  const colours = new Map<DiffLine, readonly Span[]>()
  // What was there before and what is there now are two texts.
  const before = lines.filter(({ type }) => type !== 'add')
  const now = lines.filter(({ type }) => type !== 'del')
  for (const side of [before, now]) {
    const text = side.map((line) => line.text).join('\n')
    const found: { from: number; to: number; className: string }[] = []
    highlightTree(support.language.parser.parse(text), codeColours, (from, to, className) => {
      found.push({ from, to, className })
    })
    let start = 0
    let next = 0
    for (const line of side) {
      const end = start + line.text.length
      const spans: Span[] = []
      let at = start
      while (found[next] && found[next]!.from < end) {
        const { from, to, className } = found[next]!
        if (from > at) spans.push({ text: text.slice(at, from) })
        spans.push({ text: text.slice(Math.max(from, at), Math.min(to, end)), className })
        at = Math.min(to, end)
        // The token continues in the next line.
        if (to > end) break
        next++
      }
      if (at < end) spans.push({ text: text.slice(at, end) })
      colours.set(line, spans)
      start = end + 1
    }
  }
  return colours
}

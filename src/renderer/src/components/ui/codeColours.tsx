import type { createLowlight } from 'lowlight'
import { useMemo, type ReactNode } from 'react'
import { Store, useStore } from '../../store/index.ts'

type Highlighter = ReturnType<typeof createLowlight>

const highlighter = new Store<Highlighter | undefined>(undefined)
let loading: Promise<void> | undefined

const whereCodeIs = {
  getState: highlighter.getState,
  subscribe(listener: () => void) {
    // Without a connection code stays plain, until there is more of it.
    loading ??= load().catch(() => (loading = undefined))
    return highlighter.subscribe(listener)
  },
}
const elsewhere = new Store<Highlighter | undefined>(undefined)

/** Colouring more would hold the page up. */
const MAX_COLOURED_LENGTH = 100_000

/** The code in its colours, which come after the code itself: they know dozens of languages and are loaded when needed. */
export function useCodeColours(code: string, language: string | undefined): ReactNode {
  const isColoured = language !== undefined && code.length <= MAX_COLOURED_LENGTH
  const found = useStore(isColoured ? whereCodeIs : elsewhere)
  return useMemo(
    () => (language && found?.registered(language) ? draw(found.highlight(language, code).children) : code),
    [found, code, language],
  )
}

async function load(): Promise<void> {
  const { common, createLowlight } = await import('lowlight')
  highlighter.set(createLowlight(common))
}

type HighlightedNode = ReturnType<Highlighter['highlight']>['children'][number]

function draw(nodes: readonly HighlightedNode[]): ReactNode {
  return nodes.map((node, index) => {
    if (node.type === 'text') return node.value
    if (node.type !== 'element') return null
    const { className } = node.properties
    return (
      // oxlint-disable-next-line react/no-array-index-key -- a piece of code has no other name than its place
      <span key={index} className={Array.isArray(className) ? className.join(' ') : undefined}>
        {draw(node.children)}
      </span>
    )
  })
}

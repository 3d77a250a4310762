const NAME = 'conversation-match'

/** The list needs some pictures until a far row is there. */
const MAX_PICTURES = 60

let pending = 0
/** A text that is still being written loses its mark with each piece. */
let changes: MutationObserver | undefined

/** Marks where a row of the list shows a text, and brings that place into view. Without a row, no text is marked. */
export function markMatch(scroller: HTMLElement | null, index: number, query: string): void {
  cancelAnimationFrame(pending)
  changes?.disconnect()
  CSS.highlights.delete(NAME)
  if (!scroller || index < 0) return
  const needle = query.trim().toLowerCase()
  const look = (picturesLeft: number) => {
    const row = scroller.querySelector(`[data-item-index="${index}"]`)
    const range = row && findText(row, needle)
    if (!range) {
      if (picturesLeft > 0) pending = requestAnimationFrame(() => look(picturesLeft - 1))
      return
    }
    CSS.highlights.set(NAME, new Highlight(range))
    keepMarked(row, range, needle)
    const place = range.getBoundingClientRect()
    const view = scroller.getBoundingClientRect()
    const isInView = place.top >= view.top + place.height * 2 && place.bottom <= view.bottom - place.height
    if (!isInView) scroller.scrollTop += place.top - view.top - view.height / 2
  }
  pending = requestAnimationFrame(() => look(MAX_PICTURES))
}

function keepMarked(row: Element, marked: Range, needle: string): void {
  let range: Range | undefined = marked
  changes = new MutationObserver(() => {
    if (range?.toString().toLowerCase() === needle) return
    range = findText(row, needle)
    if (range) CSS.highlights.set(NAME, new Highlight(range))
  })
  changes.observe(row, { characterData: true, childList: true, subtree: true })
}

/** Also finds a text that goes on in another element, as behind a bold word. */
function findText(element: Element, needle: string): Range | undefined {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  while (walker.nextNode()) nodes.push(walker.currentNode as Text)
  const place = nodes
    .map(({ data }) => data)
    .join('')
    .toLowerCase()
    .indexOf(needle)
  if (place < 0) return undefined
  const range = document.createRange()
  let before = 0
  for (const node of nodes) {
    const end = before + node.length
    if (place >= before && place < end) range.setStart(node, place - before)
    if (place + needle.length <= end) {
      range.setEnd(node, place + needle.length - before)
      return range
    }
    before = end
  }
  return undefined
}

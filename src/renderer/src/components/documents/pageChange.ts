/** The way to an element of a page, by its places among its neighbours. */
export type PagePlace = readonly number[]

/** Finds where the text of a page begins to differ from the version before. Answers nothing when only its look has changed. */
export function findPageChange(before: string, now: string): PagePlace | undefined {
  const [old, changed] = [before, now].map((html) => new DOMParser().parseFromString(html, 'text/html').body)
  return old!.isEqualNode(changed!) ? undefined : findChange(old!, changed!)
}

function findChange(old: Element, changed: Element): PagePlace {
  const at = [...changed.children].findIndex((child, index) => !old.children[index]?.isEqualNode(child))
  if (at === -1) return old.children.length > changed.children.length ? [changed.children.length - 1] : []
  const [before, child] = [old.children[at], changed.children[at]!]
  return before?.tagName === child.tagName ? [at, ...findChange(before, child)] : [at]
}

/** Has a page begin at a place, with a little of what stands before it. Browsers that cannot do it begin at the top. */
export function beginAt({ body, documentElement }: Document, place: PagePlace): void {
  const element = place.reduce<Element | undefined>((parent, at) => parent?.children[at], body)
  if (!element || element === body) return
  addStyle(element, 'scroll-initial-target:nearest')
  // The margin of the element itself would not count.
  addStyle(documentElement, 'scroll-padding-top:20vh')
}

function addStyle(element: Element, style: string): void {
  element.setAttribute('style', `${element.getAttribute('style') ?? ''};${style}`)
}

/** Of a text that is too long, the passages that have most to do with a question, in their order. */
export function pickPassages(text: string, question: string, maxChars: number): string {
  if (text.length <= maxChars) return text
  const passages = text.match(passage) ?? []
  const lowerCase = passages.map((one) => one.toLowerCase())
  const scores = passages.map(() => 0)
  for (const word of listWords(question)) {
    const holders = lowerCase.flatMap((one, index) => (one.includes(word) ? index : []))
    // A word that stands everywhere tells nothing.
    for (const index of holders) scores[index]! += Math.log(passages.length / holders.length)
  }

  const picked = new Set<number>()
  let free = maxChars
  for (const index of [...passages.keys()].toSorted((a, b) => scores[b]! - scores[a]! || a - b)) {
    free -= passages[index]!.length
    if (free < 0) break
    picked.add(index)
  }
  const parts = passages.flatMap((one, index) => {
    if (picked.has(index)) return one
    return index === 0 || picked.has(index - 1) ? '[…]\n\n' : []
  })
  const notice = `[The page has ${text.length} characters. These are the passages closest to the prompt, and […] stands for the others.]`
  return `${notice}\n\n${parts.join('')}`
}

/** About a thousand characters, up to the end of a paragraph where there is one. */
const passage = /[^]{1000,3000}?(?:\n\n+|$)|[^]{1,3000}/gu

function listWords(text: string): Set<string> {
  const segments = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text.toLowerCase())
  return new Set(Array.from(segments).flatMap(({ segment, isWordLike }) => (isWordLike ? segment : [])))
}

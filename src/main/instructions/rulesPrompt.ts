import type { RuleListing } from './ruleCatalogue.ts'

/** Writes what people and their project ask of every agent. No path stands in it, so that all copies of a project share it. */
export function writeRulesPrompt({ projectText, rules }: RuleListing, globalInstructions: string): string {
  const custom = [projectText?.content ?? '', globalInstructions].map((text) => text.trim()).filter(Boolean)
  const texts = new Set(custom)
  const sections = custom.map(
    (text, index) => `# Custom instructions (${index + 1}/${custom.length})\n<instructions>\n${text}\n</instructions>`,
  )
  const counting = rules.flatMap(({ content }) => {
    if (!content || content.disabled || texts.has(content.text)) return []
    texts.add(content.text)
    return `<rule name=${JSON.stringify(content.name)}>\n${content.text}\n</rule>`
  })
  if (counting.length > 0) sections.push(['# Rules\nKeep to them in all that you do here.', ...counting].join('\n\n'))
  return sections.join('\n\n')
}

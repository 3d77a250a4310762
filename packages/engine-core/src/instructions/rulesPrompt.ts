import type { Command } from './commandCatalogue.ts'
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

/** About two thousand tokens. The `skills` tool names all skills, so agents find those without a description as well. */
const SKILL_BUDGET_CHARS = 8_000

/** Tells agents what their skills are for. */
export function writeSkillsPrompt(skills: readonly Command[]): string {
  const lines: string[] = []
  let length = 0
  for (const { name, description, disabled } of skills) {
    if (disabled || !description) continue
    const line = `- ${name}: ${description.replaceAll(/\s+/g, ' ')}`
    length += line.length
    if (length > SKILL_BUDGET_CHARS) break
    lines.push(line)
  }
  if (lines.length === 0) return ''
  return ['# Skills', 'Load a skill with the `skills` tool before you begin with what it is for.', ...lines].join('\n')
}

import { readFileSync, realpathSync } from 'node:fs'
import { changeMarkdownFrontmatter, parseMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { writeFileAtomicPreservingMode } from '@loomdesk/engine-shared/storage'
import { canSwitch, type CommandFile } from './commandCatalogue.ts'

/** Switches a skill in its own file, so that whoever shares the file has the same. */
export function toggleSkill(files: readonly CommandFile[], path: string, enabled: boolean): void {
  const file = files.find((one) => one.path === path)
  if (!file || !canSwitch(file)) throw new Error(`There is no skill to be switched at ${path}.`)
  const target = realpathSync.native(path)
  writeFileAtomicPreservingMode(target, updateSkillMarkdownEnabledState(readFileSync(target, 'utf8'), enabled))
}

/** The text of a skill's file with the skill switched off or on. All else in it stays. */
function updateSkillMarkdownEnabledState(content: string, enabled: boolean): string {
  if (!enabled) return changeMarkdownFrontmatter(content, { disabled: true })
  const { data, hadFrontmatter, parseError } = parseMarkdownFrontmatter(content)
  if (!hadFrontmatter || parseError !== undefined) return content
  return changeMarkdownFrontmatter(content, {
    disabled: undefined,
    ...(data['enabled'] === false && { enabled: undefined }),
  })
}

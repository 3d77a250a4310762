export { ChangeCache } from './changeCache.ts'
export {
  canSwitch,
  CommandCatalogue,
  type CommandFile,
  type CommandListing,
  isSameSkill,
  toCommandId,
} from './commandCatalogue.ts'
export { writeCommandText } from './commandText.ts'
export { findFiles, type FoundFile } from './findFiles.ts'
export type { FileReading } from './instructionFiles.ts'
export type { Instructions } from './parseInstructions.ts'
export { RuleCatalogue, type RuleListing } from './ruleCatalogue.ts'
export { writeRulesPrompt, writeSkillsPrompt } from './rulesPrompt.ts'
export { type InstructionHome, resolveHooksConfigSearchPaths, type SearchOptions } from './searchPaths.ts'
export { createSkillsExecutor } from './skillsExecutor.ts'
export { toggleSkill } from './toggleSkill.ts'
export { findTypedCommand, UserInstructions } from './userInstructions.ts'

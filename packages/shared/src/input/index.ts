export {
  formatDisplayUserInput,
  formatModePrompt,
  normalizeUserInput,
  parseUserCommandEnvelope,
  removeTagElements,
} from './envelope.ts'
export type { AgentMode, UserCommand } from './envelope.ts'

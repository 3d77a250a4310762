export {
  formatDisplayUserInput,
  formatModePrompt,
  normalizeUserInput,
  parseUserCommandEnvelope,
  removeTagElements,
} from './envelope.ts'

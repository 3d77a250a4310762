export { ChatView, type ComposerHost } from './ChatView.tsx'
export { linkedMessage } from './linkedMessage.ts'

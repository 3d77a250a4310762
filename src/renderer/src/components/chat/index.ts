export { useChatActions } from './chatActions.ts'
export { ChatView, type ComposerHost } from './ChatView.tsx'

export { useChatActions } from './chatActions.ts'
export { ChatView, type ChatViewProps, type ComposerHost } from './ChatView.tsx'
export { Markdown } from './Markdown.tsx'

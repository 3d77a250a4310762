export { ChatView, type ComposerHost } from './ChatView.tsx'

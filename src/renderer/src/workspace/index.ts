export { AuthGate } from './auth/AuthGate.tsx'
export * from '../contributions/keybindings.ts'
export { Workspace } from './Workspace.tsx'

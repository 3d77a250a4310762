export { createHookConfigFileHooks, createHookExtension, DeferredHookMessages } from './agentHooks.ts'
export { type BroughtHook, HookLifecycle, type HookPlace } from './hookLifecycle.ts'
export { appendHookLogEntry } from './hookLog.ts'
export type { HookTarget, HookTargets } from './hookTarget.ts'

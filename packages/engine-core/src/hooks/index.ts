export { createHookConfigFileHooks, DeferredHookMessages } from './agentHooks.ts'
export { type BroughtHook, HookLifecycle, type HookPlace } from './hookLifecycle.ts'

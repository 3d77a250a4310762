export { createHookConfigFileHooks, DeferredHookMessages } from './agentHooks.ts'
export { HookLifecycle, type HookPlace } from './hookLifecycle.ts'

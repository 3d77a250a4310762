export { composeAiSdkProviderOptions } from './compose.ts'
export { canSwitchThinkingOff } from './thinkingSwitch.ts'
export { wrapFetchForStickySession } from './stickySession.ts'

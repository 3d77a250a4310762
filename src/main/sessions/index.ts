export { EnginePort, startEngine } from './engine.ts'
export { buildSessionHandlers } from './sessionHandlers.ts'
export { SessionManager } from './sessionManager.ts'
export { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

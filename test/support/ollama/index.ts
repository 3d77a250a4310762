export { LIBRARY, type PretendModel } from './library.ts'
export { startOllamaServer } from './ollamaServer.ts'
export { CERTIFICATE_PATH, startModelRegistry } from './registry.ts'

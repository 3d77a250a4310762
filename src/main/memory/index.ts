export { openMemory } from './openMemory.ts'

export { openOllama } from './openOllama.ts'

export { buildFileHandlers } from './fileHandlers.ts'

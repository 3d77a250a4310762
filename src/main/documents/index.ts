export { openDocuments } from './openDocuments.ts'

export { openWorkflows } from './openWorkflows.ts'

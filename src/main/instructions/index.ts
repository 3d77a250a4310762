export { openInstructions } from './openInstructions.ts'

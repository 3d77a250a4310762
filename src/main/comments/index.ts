export { openComments } from './openComments.ts'

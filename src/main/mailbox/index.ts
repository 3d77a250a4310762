export { isSideAnswer, openMailbox } from './openMailbox.ts'
export type { SessionMailbox } from './sessionMailbox.ts'

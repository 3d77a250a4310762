export { writeAllSync } from './durable.ts'
export { hasErrorCode } from './errorCode.ts'

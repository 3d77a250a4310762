export { formatError } from './errorMessage.ts'
export { TimeoutError, withTimeout } from './timeout.ts'

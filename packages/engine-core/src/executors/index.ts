export { createDefaultExecutors, type ExecutorOptions } from './defaultExecutors.ts'

export { openBase } from './openBase.ts'
export type { ServiceBase } from './service.ts'

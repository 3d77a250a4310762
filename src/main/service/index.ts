export { openBase } from './openBase.ts'
export type { Service, ServiceBase } from './service.ts'

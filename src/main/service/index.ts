export { openBase } from './openBase.ts'
export type { Dispatch, Service, ServiceBase } from './service.ts'

export { openBase } from './openBase.ts'
export type { Service, ServiceBase, World } from './service.ts'

export { openDeliverables } from './openDeliverables.ts'

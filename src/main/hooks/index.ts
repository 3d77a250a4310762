export { openHooks } from './openHooks.ts'

export { type ModelUse, TurnLog } from './turnLog.ts'

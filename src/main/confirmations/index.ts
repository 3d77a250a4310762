export { type Brought, Confirmations } from './confirmations.ts'

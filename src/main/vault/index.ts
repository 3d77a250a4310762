export { openVault } from './openVault.ts'

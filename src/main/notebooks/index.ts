export { openNotebooks } from './openNotebooks.ts'

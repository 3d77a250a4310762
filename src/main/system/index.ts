export { chooseFirstLanguage } from './firstLanguage.ts'
export { buildSystemHandlers } from './systemHandlers.ts'

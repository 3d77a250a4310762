export * from './automation.ts'

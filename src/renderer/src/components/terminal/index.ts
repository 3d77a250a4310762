export { useHasTerminals } from './sessionTerminals.ts'

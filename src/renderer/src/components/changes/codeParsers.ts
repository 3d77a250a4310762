// What colours code, fetched as one.
export { highlightTree } from '@lezer/highlight'
export { StyleModule } from 'style-mod'
export { codeColours } from '../files/codeColours.ts'
export { findLanguage } from '../files/codeLanguage.ts'

export { openSideQuestions } from './openSideQuestions.ts'

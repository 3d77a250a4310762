export { answerAside, askAside } from './askAside.ts'

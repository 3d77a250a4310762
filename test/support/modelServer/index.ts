export { demoScripts } from './demoScripts.ts'
export { startModelServer } from './modelServer.ts'
export type { ModelRequest, ModelServer } from './modelServer.ts'
export type { Answer, AnswerPart, Script, Scripts } from './script.ts'

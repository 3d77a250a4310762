export { describeSideQuestion, readSideQuestion } from './sideQuestionFork.ts'
export type { StoredSideQuestionFork } from './sideQuestionFork.ts'
export {
  completeSideQuestionFork,
  createSideQuestionFork,
  createSideQuestionMailboxPublisher,
  createSideQuestionStore,
  readSideQuestionFork,
} from './sideQuestions.ts'
export type { SideQuestionStore } from './sideQuestions.ts'

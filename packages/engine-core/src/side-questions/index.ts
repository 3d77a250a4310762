export { describeSideQuestion, readSideQuestion } from './sideQuestionFork.ts'
export type { SideQuestionFork, SideQuestionInput, StoredSideQuestionFork } from './sideQuestionFork.ts'
export {
  completeSideQuestionFork,
  createSideQuestionFork,
  createSideQuestionMailboxPublisher,
  createSideQuestionStore,
  readSideQuestionFork,
} from './sideQuestions.ts'
export type { SideQuestionResult, SideQuestionStore } from './sideQuestions.ts'

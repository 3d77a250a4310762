/*
 * Merges the executor types of the tool modules into one shape with nothing required, so a host
 * may supply any subset and the families' create functions pick out what they need.
 */
import type { DefaultExecutors } from '../executors/defaultExecutors.ts'
import type { BrowserExecutors } from './browserTools.ts'
import type { BackgroundJobExecutors } from './jobTools.ts'
import type { LspExecutor, NotebookExecutor } from './languageTools.ts'
import type { AskQuestionExecutor, AskQuestionsExecutor } from './questionTools.ts'
import type { HistoryExecutor } from './searchTools.ts'
import type { SecretExecutors } from './secretTools.ts'
import type { SkillsExecutor } from './skillsTool.ts'
import type { SubmitExecutor } from './submitTool.ts'

/** What does the work behind the built-in tools. A tool exists only where its executor does. */
export interface ToolExecutors
  extends
    Partial<DefaultExecutors>,
    Partial<BackgroundJobExecutors>,
    Partial<BrowserExecutors>,
    Partial<SecretExecutors> {
  searchHistory?: HistoryExecutor
  lsp?: LspExecutor
  /**
   * Besides the notebook tool itself, this decides whether read_files is told that such a tool
   * exists.
   */
  notebook?: NotebookExecutor
  /**
   * Left unused, like askQuestions, when submit is given and enableSubmitAndExit is on.
   */
  askQuestion?: AskQuestionExecutor
  askQuestions?: AskQuestionsExecutor
  submit?: SubmitExecutor
  skills?: SkillsExecutor
}

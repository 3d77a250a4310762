/*
 * Lets the agent put questions with ready answers to the user, one at a time or up to three
 * together. Both tools check the questions against the same schema, share one declaration and hand
 * over to an executor, which does the asking and whose result is the tool's answer.
 */
import { createTool, type AgentTool, type AgentToolContext, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { filledText } from './filledText.ts'

/**
 * `filledText` refuses blank questions and options, so two options of mere spaces do not satisfy
 * the minimum of two.
 */
const questionSchema = z.object({
  question: filledText,
  options: z.array(filledText).min(2).max(5).describe('The answers to choose from.'),
  allowFreeText: z.boolean().optional().describe('Whether the user may write another answer.'),
  notes: z.string().optional().describe('What the user should know to decide.'),
  timeoutMs: z.number().positive().optional().describe('Give up after this time. Without it, the question stays open.'),
})

const questionsSchema = z.object({ questions: z.array(questionSchema).min(1).max(3) })

export type Question = z.output<typeof questionSchema>

/** Waits for the person's answer, for as long as it takes. */
export type AskQuestionExecutor = (
  question: string,
  options: string[],
  context: AgentToolContext,
  extras: Pick<Question, 'allowFreeText' | 'notes' | 'timeoutMs'>,
) => Promise<unknown>

export type AskQuestionsExecutor = (questions: Question[], context: AgentToolContext) => Promise<unknown>

/**
 * No effects are declared, as asking changes nothing in the workspace. Both tools share this one
 * object, so a change here reaches both.
 */
export const questionDeclaration: ToolDeclaration = {
  owner: 'application',
  effects: [],
  asks: 'itself',
  waitsForPerson: true,
}

export function createAskQuestionTool(ask: AskQuestionExecutor): AgentTool {
  // No `timeoutMs` is set for the tool. The limit that a question may carry goes to the executor,
  // which has to keep it.
  return createTool({
    name: 'ask_question',
    description:
      'Ask user a question for clarifying or gathering information needed to complete the task. For example, ask the user clarifying questions about a key implementation decision. You should only ask one question. Provide an array of 2-5 options for the user to choose from. Never include an option to toggle to Act mode.',
    inputSchema: questionSchema,
    declaration: questionDeclaration,
    // The rest pattern gathers `allowFreeText`, `notes` and `timeoutMs`. A field added to the
    // schema would also travel in `extras`, without a change here.
    execute: ({ question, options, ...extras }, context) => ask(question, options, context, extras),
  })
}

export function createAskQuestionsTool(askMany: AskQuestionsExecutor): AgentTool {
  return createTool({
    name: 'ask_questions',
    description:
      'Ask one to three independent clarifying questions. Every question must include 2-5 selectable options.',
    inputSchema: questionsSchema,
    declaration: questionDeclaration,
    execute: ({ questions }, context) => askMany(questions, context),
  })
}

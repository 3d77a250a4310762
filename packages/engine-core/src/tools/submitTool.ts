/*
 * Gives an agent the tool with which it hands in its result and ends its run. The checked summary
 * and the agent's own verdict go to an executor under a time limit, and the simplest executor
 * turns them into a closing text.
 */
import { createTool, type AgentTool, type AgentToolContext, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ToolConfiguration } from './toolConfiguration.ts'
import { filledText } from './filledText.ts'
import { runWithin } from './toolOperation.ts'

const submitInputSchema = z.object({
  summary: filledText.describe('What was found and done.'),
  verified: z.boolean().describe('Whether you have checked that the result is right.'),
})

export const submitDeclaration: ToolDeclaration = { owner: 'application', effects: [] }

/**
 * For "Done" and true, submitSummary answers "Done", an empty line, and a check mark with
 * "verified: true". With false, a warning sign stands there instead, and the submission still goes
 * through.
 */
export type SubmitExecutor = (summary: string, verified: boolean, context: AgentToolContext) => Promise<unknown>

/** Ends the agent's run. */
export function createSubmitAndExitTool(
  submit: SubmitExecutor,
  { submitTimeoutMs = 15_000 }: ToolConfiguration = {},
): AgentTool {
  return createTool({
    name: 'submit_and_exit',
    description:
      'Submit the final answer and exit the conversation. For example, submit a summary of the investigation and confirm the issue is resolved. You should only submit once all necessary steps are completed. Make sure to verify your output matches the expected format, data types, and file locations specified. Provide a summary of the investigation and confirm the issue is resolved.',
    inputSchema: submitInputSchema,
    lifecycle: { completesRun: true },
    declaration: submitDeclaration,
    timeoutMs: submitTimeoutMs,
    // The executor gets the bounded context, not the call's own, so that the time limit can reach
    // its work.
    execute: ({ summary, verified }, context) =>
      runWithin('submit_and_exit', submitTimeoutMs, context, (bounded) => submit(summary, verified, bounded)),
  })
}

/** Closes the task with the agent's own words. */
export const submitSummary: SubmitExecutor = async (summary, verified) =>
  `${summary}\n\n${verified ? '\u2705' : '\u26A0\uFE0F'} verified: ${verified}`

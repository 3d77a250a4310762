export { compileWorkflowScript } from './compileWorkflowScript.ts'
export { buildStepPrompt, listSteps } from './stepPrompt.ts'
export { validateStep, validateWorkflow } from './validateWorkflow.ts'
export type { StepOutput } from './workflowBudget.ts'
export { meetsCondition, readCondition } from './workflowConditions.ts'
export { graphReferences, listAwaitedWords } from './workflowGraph.ts'
export { InMemoryWorkflowRegistry } from './workflowRegistry.ts'
export {
  createWorkflowRuntime,
  waitForRetry,
  type WorkflowRunOptions,
  type WorkflowRunResult,
} from './workflowRuntime.ts'

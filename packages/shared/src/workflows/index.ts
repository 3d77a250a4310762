export * from './workflowDefinition.ts'

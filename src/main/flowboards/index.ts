export {
  DamagedFlowboardError,
  type FlowboardChange,
  FlowboardRevisionConflictError,
  FlowboardStore,
  type StagedFlowboard,
} from './flowboardStore.ts'

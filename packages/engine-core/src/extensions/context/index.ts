export { type CompactionSettings, createContextCompactionPrepareTurn } from './compactionStep.ts'
export { CompactionStore } from './compactionStore.ts'

export { CheckpointError } from './checkpointError.ts'
export { createCheckpointExtension } from './checkpointExtension.ts'
export { Checkpoints } from './checkpoints.ts'
export { deriveRewindEffects, type KeptState, nextRewindState } from './rewindEffects.ts'

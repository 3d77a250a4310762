export {
  appendTurn,
  deleteTurns,
  type ModelUse,
  readModelUses,
  readTurns,
  sessionDuration,
  sweepOrphanTurns,
} from './turnLog.ts'

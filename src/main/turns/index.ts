export { appendTurn, deleteTurns, readTurns, sessionDuration, sweepOrphanTurns } from './turnLog.ts'

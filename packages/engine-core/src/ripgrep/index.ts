export { findRipgrep } from './findRipgrep.ts'
export { isPartOfRepository } from './ignoreRules.ts'
export { explainRipgrepFailure, RipgrepError, runRipgrep } from './runRipgrep.ts'

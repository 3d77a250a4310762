export { findRipgrep } from './findRipgrep.ts'
export { explainRipgrepFailure, RipgrepError, runRipgrep } from './runRipgrep.ts'

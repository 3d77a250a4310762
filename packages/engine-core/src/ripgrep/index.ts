export { findRipgrep } from './findRipgrep.ts'
export { motivoDeRipgrep, RipgrepError, runRipgrep } from './runRipgrep.ts'

export { checkRipgrepAvailable, findRipgrep, resolveBundledRipgrepPath } from './findRipgrep.ts'
export { motivoDeRipgrep, RipgrepError, runRipgrep } from './runRipgrep.ts'

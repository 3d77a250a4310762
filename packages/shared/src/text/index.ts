export { TRUNCATE_MARKER_DEFAULT, truncateMiddleByChars, truncateMiddleToBytes, utf8ByteLength } from './middleCut.ts'
export type { MarkerMaker } from './middleCut.ts'
export { findTextEnd, findTextStart } from './wholeLines.ts'

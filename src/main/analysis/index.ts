export { openAnalysis } from './openAnalysis.ts'

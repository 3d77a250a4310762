export type * from './doctorReports.ts'

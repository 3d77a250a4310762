export { validateCronPattern } from './cronPattern.ts'
export { getNextCronTime, validateTimezone } from './cronSchedule.ts'

export type { ProjectRemoval, Service, SystemStages, World } from './world.ts'

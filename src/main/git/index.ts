export * as gitService from './gitService.ts'
export { openGit } from './openGit.ts'
export { splitList } from './git.ts'

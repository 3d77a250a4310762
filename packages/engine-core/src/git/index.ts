export { addGitSettings, onlyRealRepositories } from './gitSettings.ts'
export { runGit } from './runGit.ts'

export { addGitSettings, onlyRealRepositories } from './gitSettings.ts'
export { GitError, runGit } from './runGit.ts'

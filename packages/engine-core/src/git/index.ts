export { copyIndex } from './copyIndex.ts'
export { addGitSettings, type GitSetting, onlyRealRepositories } from './gitSettings.ts'
export { GitError, type GitRun, runGit } from './runGit.ts'

export { commit, commitPaths, log, readAuthor, type CommitOptions } from './gitCommit.ts'
export {
  diff,
  diffContents,
  diffStat,
  findStateBefore,
  listChanges,
  parseNumstat,
  readChanges,
  readFirstChanges,
} from './gitDiff.ts'
export { COMMIT_HOOKS, listHooks, MERGE_HOOKS } from './listHooks.ts'
export { changedPaths, statusDetailed, type DetailedStatus } from './gitStatus.ts'
export { isMerging } from './isMerging.ts'
export { headSha, isRepo, listBranches, readHead, readHeadTime, treeSha, type Head } from './readHead.ts'
export {
  commitVerifiedPatch,
  inspectVerifiedPatch,
  resumePreparedCommit,
  undoCommit,
  type VerifiedPatch,
} from './verifiedPatch.ts'
export { status } from './workspaceStatus.ts'
